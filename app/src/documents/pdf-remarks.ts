/** What stands on a page of a PDF beside its text: the fields of a form with their values, comments, links. */
import { mark, signed } from './office/marks';

/** As the library gives them; its own types leave them open. */
interface Annotation {
  subtype: string;
  fieldName?: string;
  alternativeText?: string;
  fieldType?: string;
  fieldValue?: string | string[] | null;
  checkBox?: boolean;
  radioButton?: boolean;
  pushButton?: boolean;
  exportValue?: string;
  buttonValue?: string | null;
  options?: { exportValue: string; displayValue: string }[];
  contentsObj?: { str: string };
  titleObj?: { str: string };
  modificationDate?: string | null;
  unsafeUrl?: string;
}

/**
 * A push button yields undefined, which the caller turns into no line at all; other kinds give one
 * line even when nothing is filled in.
 */
function field({ fieldName = '', alternativeText, fieldValue, options = [], ...field }: Annotation): string | undefined {
  const about = alternativeText && alternativeText !== fieldName ? ` (${alternativeText})` : '';
  const name = `field "${fieldName}"${about}`;
  if (field.pushButton) return undefined;
  if (field.checkBox) return mark(name, fieldValue === field.exportValue ? 'ticked' : 'not ticked');
  if (field.radioButton) return mark(name, `${fieldValue === field.buttonValue ? 'chosen' : 'not chosen'}, ${field.buttonValue}`);
  // One value, a list and null all become a list here. With an option that exports "de" and
  // displays "Germany", ["de", "xx"] reads "Germany, xx"; null leaves nothing and reads "empty".
  const values = [fieldValue ?? []].flat().map((value) => options.find(({ exportValue }) => exportValue === value)?.displayValue ?? value);
  if (field.fieldType === 'Sig') return mark(`${name}, for a signature`);
  return mark(name, values.join(', ') || 'empty');
}

export function pdfRemarks(annotations: Annotation[], words: string): string[] {
  const lines = annotations.flatMap((annotation) => {
    const { subtype, contentsObj, titleObj, modificationDate, unsafeUrl: url = '' } = annotation;
    if (subtype === 'Widget') return field(annotation) ?? [];
    // A link is left out when its address already stands in the page's words; mail links are
    // compared without their scheme, as a page prints them.
    if (subtype === 'Link') return url && !words.includes(url.replace(/^mailto:/, '')) ? mark('link', url) : [];
    // "D:20240305120000" becomes "2024-03-05"; a date of another form stays as it is.
    const date = modificationDate?.replace(/^D:(\d{4})(\d\d)(\d\d).*/, '$1-$2-$3');
    return subtype !== 'Popup' && contentsObj?.str ? mark(signed(subtype === 'FreeText' ? 'text added' : 'comment', titleObj?.str, date), contentsObj.str) : [];
  });
  // Identical lines are told once, at the place of the first.
  return [...new Set(lines)];
}
