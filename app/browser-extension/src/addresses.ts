/** What an address tells before it is opened. */

/** A page's own "blob:" names the site that made it. */
export function siteOf(address: string): string | null {
  const { origin } = new URL(address);
  return origin === 'null' ? null : new URL(origin).hostname.replace(/^www\./, '');
}

/** Opening an address only reads, by the rules of the web. Some sites break them, and their addresses mostly say so. */
const ACTS =
  'delete|remove|destroy|erase|trash|purge|unsubscribe|deactivate|confirm|approve|purchase|buy[-_]?now|place[-_]?order|pay[-_]?now|vote|upvote|downvote|add[-_]to[-_](?:cart|basket)|log[-_]?out|sign[-_]?out';
/** Ends something, in other languages; longer parts are titles. */
const ENDS =
  /^(?:l(?:oe|ö)schen|entfernen|k(?:ue|ü)ndigen|storno|stornieren|supprimer|effacer|retirer|annuler|eliminar|borrar|cancelar|excluir|apagar|remover|elimina|cancella|annulla|rimuovi|disdici|usu(?:n|ń)|skasuj|anuluj|verwijder(?:en)?|radera|slett?|poista|sil|kald(?:i|ı)r|iptal|udalit|удалить|отменить|حذف|إزالة|हटाएं|削除|삭제)(?:\.[a-z]+)?$/i;
/** A whole part of the path, or the first of a few words in it: an article may well be called "how-to-delete-files". */
const PART = new RegExp(`^(?:do[-_])?(?:${ACTS})(?:[-_.]?[a-z\\d]+){0,2}$|^[a-z\\d]+[-_](?:${ACTS})(?:\\.[a-z]+)?$`, 'i');
const ACTS_NAME = new RegExp(`^(?:do[-_]?)?(?:${ACTS})(?:$|[-_A-Z\\d])`, 'i');
const WHAT_TO_DO = /^(?:action|act|do|op|cmd|command|task|method|_method|event)$/i;
const SEARCHES = /^(?:q|s|k|query|search|keywords?|term|text|title|name)$/i;
const READS = /^(?:|view|show|list|read|search|find|open|display|details?|index|page|sort|filter|get|edit|new|profile|login|register|help)$/i;
/** Sites put such a mark into what changes something, so that no stranger can have it opened. */
const TOKEN = /csrf|xsrf|nonce|sesskey|authenticity|security_?token|(?:form|post)_?key|^_?(?:token|auth|hash)$/i;

function readable(part: string): string {
  try {
    return decodeURIComponent(part);
  } catch {
    return part;
  }
}

export function actsWhenOpened(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { pathname, searchParams } = new URL(address);
  if (pathname.split('/').some((part) => PART.test(part) || ENDS.test(readable(part)))) return true;
  return [...searchParams].some(
    ([name, value]) =>
      TOKEN.test(name) ||
      ENDS.test(name) ||
      (!SEARCHES.test(name) && ENDS.test(value)) ||
      ACTS_NAME.test(name) ||
      (WHAT_TO_DO.test(name) ? !READS.test(value) : !SEARCHES.test(name) && ACTS_NAME.test(value)),
  );
}
