/**
 * What the agent says it has made, read from its answer. Words of a request alone prove no wish for a file; an answer that
 * hands over a file which nobody has ever seen proves that the work is missing.
 */

const NAME = '[\\p{L}\\p{N}][\\p{L}\\p{M}\\p{N}_()+-]*(?:\\.[\\p{L}\\p{M}\\p{N}_()+-]+)*';
const END = '(?![A-Za-z0-9_/-])';
/** Files that people are handed. Others (package.json, requirements.txt) are spoken of whenever programs are. */
const HANDED_OVER = new RegExp(`${NAME}\\.(?:pdf|docx?|xlsx?|pptx?|od[tsp]|epub|zip|csv|html?|png|jpe?g|webp|gif|svg|mp[34]|wav|mov|webm|ics)${END}`, 'giu');
const ANY_FILE = new RegExp(`${NAME}\\.[a-z][a-z0-9]{1,4}${END}`, 'giu');

const CODE = /```[\s\S]*?(?:```|$)/g;

/** Code, quotations, addresses, and a letter after its "Dear Anna,": the agent passes these on and says nothing by them. */
const PASSED_ON = [
  CODE,
  /^\s*>.*$/gm,
  /`[^`\n]*\s[^`\n]*`/g,
  /"[^"\n]*\s[^"\n]*"|[“„][^“”„\n]*\s[^“”„\n]*[”“]|«[^»\n]*\s[^»\n]*»|「[^」\n]*」/g,
  /https?:\/\/\S+/gi,
  /^[^\n]{2,60}[,،]\s*\n\s*\n[\s\S]*/m,
];
export const ownSay = (answer: string): string => PASSED_ON.reduce((text, passage) => text.replace(passage, ' '), answer);

/** Whole words, or parts of words where the script has no spaces between them. */
const words = (whole: string, anywhere: string) => new RegExp(`(?<![\\p{L}\\p{M}])(?:${whole})(?![\\p{L}\\p{M}])|${anywhere}`, 'iu');

/** "I saved": of all that an agent says it did, this alone can't be said of what a program will do. */
const SAVED = words(
  [
    "(?:i|we)(?:['’]ve| have)? (?:also |just |now )?(?:saved|exported)|and saved (?:it|them)",
    "j['’]ai (?:\\p{L}+ )?(?:enregistré|sauvegardé|exporté)\\p{L}*",
    'habe \\p{L}[^!?\\n]{0,80} (?:gespeichert|exportiert)',
    'he (?:guardado|exportado)|guardé|salvei|exportei|kaydettim|(?:я )?сохранила?|حفظت\\p{L}*',
  ].join('|'),
  'सहेज (?:दी|दिया|ली|लिया)|保存しました|저장했',
);

/** "Is ready", "I made", "done": the agent's report that the work is finished. */
const REPORTS = words(
  [
    "(?:i|we)(?:['’]ve| have)? (?:also |just |now )?(?:created|written|wrote|generated|produced|prepared|made|built|designed|drawn|drew|put|turned|converted|packed|zipped)",
    "ready|done|finished|saved (?:as|in|to|under)|all set|ha(?:s|ve) been|is (?:live|complete)|here(?:['’]s| is| are) (?:your|the)",
    "j['’]ai (?:\\p{L}+ )?(?:créé|généré|préparé|fait|écrit|mis)\\p{L}*|prête?s?|terminée?s?|voici",
    'habe \\p{L}[^!?\\n]{0,80} (?:erstellt|erzeugt|geschrieben|gemacht|gepackt|gebaut|angelegt)|fertig|erledigt|gespeichert (?:als|in|unter)',
    'he (?:creado|generado|preparado|hecho|escrito|puesto)|creé|hice|list[oa]s?|terminad[oa]s?|hecho',
    'criei|gerei|preparei|fiz|pront[oaie]s?|feito',
    'oluşturdum|hazırladım|yaptım|yazdım|hazır|tamam(?:landı)?',
    '(?:я )?(?:создал|сделал|подготовил|написал)а?|готов[аоы]?|сохран[её]н[аоы]?',
    'أنشأت\\p{L}*|أعددت\\p{L}*|كتبت\\p{L}*|صممت\\p{L}*|جاهزة?|تم',
  ].join('|'),
  '(?:बना|तैयार कर) (?:दी|दिया|ली|लिया)|तैयार है|作成しました|作りました|できました|完成|完了|做好|만들었|작성했|완성|완료',
);

/** Denied, supposed, advised or said of another time. */
const HEDGED = words(
  [
    "\\p{L}+n['’]t|not|no|never|cannot|can|could|would|will|should|might|(?<!\\d )may(?! \\d)|if|unless|when|once|unable|failed|usually|normally|example|instance|such as|before|earlier|probably|perhaps|maybe",
    'nicht|keine?\\p{L}?|wenn|sobald|kann\\p{L}*|könn\\p{L}*|würde\\p{L}*|wird|werden|sollte\\p{L}*|meist|beispiel|etwa|vermutlich|vielleicht',
    'pas|aucune?|si|quand|peu[tx]|pouvez|pourra\\p{L}*|sera|exemple|impossible|peut-être',
    'no|si|cuando|puedes?|podr\\p{L}+|será|ejemplo|não|nunca|caso|quando|pode\\p{L}*|exemplo',
    'değil|yok|eğer|örneğin|olabilir|не|нет|если|когда|можно|можете|например|لم|لا|لن|إذا|يمكن\\p{L}*|مثلا?',
  ].join('|'),
  'नहीं|अगर|ない|ません|場合|例えば|않|못|없|예를|如果|没有',
);

/** Not "can" as in advice: it is there to be opened. */
const OFFERS = /(?<!\p{L})you(?:['’]ll| can| will) (?:now )?(?:find|open|download|print)(?!\p{L})/giu;

const SENTENCES = /[^\n]+?(?:[.!?؟。？！](?=\s|$)|。|\n|$)/g;
const reports = (sentence: string) => REPORTS.test(sentence) || SAVED.test(sentence);
const states = (sentence: string) => !/[?؟？]\s*$/.test(sentence) && !HEDGED.test(sentence);
/** "All set!", "Gladly." */
const isExclamation = (sentence: string) => /^[^\p{L}\p{N}]*(?:[\p{L}\p{M}'’]+[^\p{L}\p{N}:]+){1,3}$/u.test(sentence);
/** "smith-cv.pdf: the surname first" explains a name. */
const explains = (sentence: string) => new RegExp(`^[^\\p{L}\\p{N}]*${NAME}:`, 'u').test(sentence);

export interface Named {
  /** The agent says that it saved them. */
  saved: string[];
  /** It reports that they are ready. */
  reported: string[];
  /** They are what its answer begins with, as things that are there. */
  handed: string[];
}

/** Steps or commands for the person: at their end a file may well be ready. */
const FOR_THE_PERSON = /(?:^\s*1[.)]\s|```|`[^`\n]*\s[^`\n]*`)[\s\S]*/m;

/** The agent's report up to what the person is to do. */
function reportIn(answer: string): string {
  const code = (answer.match(CODE) ?? []).join('');
  // Whoever writes a program or a page out in the chat has made that, and then tells what to do with it.
  return code.length * 2 > answer.length ? '' : ownSay(answer.replace(FOR_THE_PERSON, ''));
}

const sentencesOf = (text: string): string[] => text.replace(OFFERS, 'ready').match(SENTENCES) ?? [];

const namesIn = (sentences: string[], files: RegExp) => [...new Set(sentences.flatMap((sentence) => sentence.match(files) ?? []))];

export function filesNamed(answer: string): Named {
  const saved = sentencesOf(ownSay(answer)).filter((sentence) => states(sentence) && SAVED.test(sentence));
  const all = sentencesOf(reportIn(answer));
  const stated = all.filter(states);
  const reported = stated.filter(reports);
  const opening = all.find((sentence) => sentence.trim() && !isExclamation(sentence));
  const handed = reported.length ? stated : stated.filter((sentence) => sentence === opening && !explains(sentence));
  return { saved: namesIn(saved, ANY_FILE), reported: namesIn(reported, ANY_FILE), handed: namesIn(handed, HANDED_OVER) };
}

/** A word that all is done which holds nothing of the work itself: what follows a colon may be all that was wanted. */
export function reportsDone(answer: string): boolean {
  const said = ownSay(answer).trim();
  const isBare = said.length < 160 && said.length > answer.trim().length / 2 && !/[:：]\s|^\s*[|*•-]/m.test(said);
  return isBare && states(said) && reports(said);
}
