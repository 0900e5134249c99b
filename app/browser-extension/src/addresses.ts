/** What an address tells before it is opened. */

/** A page's own "blob:" names the site that made it. */
export function siteOf(address: string): string | null {
  const { origin } = new URL(address);
  return origin === 'null' ? null : new URL(origin).hostname.replace(/^www\./, '');
}

/** Opening an address only reads, by the rules of the web. Some sites break them, and their addresses mostly say so. */
const ACTS =
  'delete|remove|destroy|erase|purge|unsubscribe|deactivate|confirm|approve|cancel|pause|buy[-_]?now|place[-_]?order|pay[-_]?now|vote|upvote|downvote|add[-_]to[-_](?:cart|basket)|(?:log|sign)[-_]?o(?:ut|ff)|opt[-_]?out';
/** Ends or settles something, in other languages; longer parts are titles. */
const ENDS =
  /^(?:l(?:oe|ö)schen|entfernen|k(?:ue|ü)ndigen|storno|stornieren|supprimer|effacer|retirer|annuler|eliminar|borrar|cancelar|excluir|apagar|remover|elimina|cancella|annulla|rimuovi|disdici|usu(?:n|ń)|skasuj|anuluj|verwijder(?:en)?|radera|slett?|poista|sil|kald(?:i|ı)r|iptal|udalit|удалить|отменить|best(?:ae|ä)tigen|genehmigen|abmelden|valider|confirmer|approuver|d(?:e|é)connexion|confirmar|aprobar|aprovar|conferma|approva|potwierd(?:z|ź)|onayla|podtverdit|подтвердить|تأكيد|حذف|إزالة|हटाएं|削除|삭제)(?:\.[a-z]+)?$/i;
const ACTS_PART = new RegExp(`^(?:${ACTS})(?:\\.[a-z]+)?$`, 'i');
/** Acts on what is numbered beside it. Elsewhere such parts are titles: an article may well be called "remove-background". */
const ACTS_ON = new RegExp(
  `^(?:add|up|down|like|unlike|follow|unfollow|thanks|accept|decline|reject|void|(?:do[-_])?(?:${ACTS})(?:[-_]?[a-z]{2,})?|[a-z]+[-_](?:${ACTS}))(?:\\.[a-z]+)?$`,
  'i',
);
/** Does it to what is numbered before it. Where nothing is, such parts name pages: "/archive/2026". */
const ACTS_AFTER =
  /^(?:activate|ban|block|close|disable|enable|pin|publish|redeem|refund|renew|reopen|reorder|reset|resolve|restart|submit|toggle|trash|unblock|unpin|unpublish)$/i;
const ACTS_NAME = new RegExp(`^(?:do[-_]?)?(?:${ACTS})(?:$|[-_\\d])`, 'i');
const WHAT_TO_DO = /^(?:action|act|do|op|cmd|command|task|method|_method)$/i;
const SEARCHES = /^(?:q|s|k|query|search|keywords?|term|text|title|name)$/i;
/** How what only shows something begins. */
const READS =
  /^(?:$|view|show|list|read|search|find|open|display|detail|info|id?x|index|page|sort|filter|get|select|edit|new|reply|quote|post$|profile|member|mlist|user|log-?in|register|help|hist|revision|diff|backlink|recent|latest|unread|results|stats|print|rss|feed|modload)/i;
/** Sites put such a mark into what changes something, so that no stranger can have it opened. */
const TOKEN = /csrf|xsrf|nonce|sesskey|authenticity|security_?token|(?:form|post)_?key|^sesc$|^_?(?:token|auth|hash)$/i;

function readable(part: string): string {
  try {
    return decodeURIComponent(part);
  } catch {
    return part;
  }
}

export function actsWhenOpened(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { pathname, search } = new URL(address);
  // Some forums part them by semicolons.
  const asked = [...new URLSearchParams(search.replaceAll(';', '&'))];
  const parts = pathname.split('/').filter(Boolean);
  const isNumbered = (part = '') => /\d/.test(part);
  const hasNumber = asked.some(([, value]) => isNumbered(value));
  const tellsOfAct = (part: string, at: number, all: string[]): boolean => {
    if (ACTS_PART.test(part) || ENDS.test(readable(part))) return true;
    if (at < all.length - 1) return ACTS_ON.test(part) && isNumbered(all[at + 1]);
    const isAfterNumber = /^\d+$/.test(all[at - 1] ?? '');
    return (ACTS_ON.test(part) && (hasNumber || isAfterNumber)) || (ACTS_AFTER.test(part) && isAfterNumber);
  };
  return (
    parts.some(tellsOfAct) ||
    // Some addresses only lead to another, or name the page as a value.
    asked.some(([name, value]) => !SEARCHES.test(name) && /^\/?[\w-]+(?:\/[\w-]+)+$/.test(value) && value.split('/').filter(Boolean).some(tellsOfAct)) ||
    asked.some(
      ([name, value]) =>
        TOKEN.test(name) ||
        ENDS.test(name) ||
        ACTS_NAME.test(name) ||
        (ACTS_ON.test(name) && isNumbered(value)) ||
        (WHAT_TO_DO.test(name) ? !READS.test(value) || ACTS_ON.test(value) : !SEARCHES.test(name) && (ENDS.test(value) || ACTS_NAME.test(value))),
    )
  );
}
