/** Files that a reply says were made. The agent can be wrong about that, and the person would look for them in vain. */

const FILE =
  /[\p{L}\p{N}][\p{L}\p{N}_()+-]*(?:\.[\p{L}\p{N}_()+-]+)*\.(?:pdf|docx?|xlsx?|csv|pptx?|zip|html?|md|txt|png|jpe?g|webp|gif|svg|mp[34]|wav|mov|json)(?![A-Za-z0-9_/-])/giu;
const ADDRESS = /https?:\/\/\S+/gi;

/** "I saved", "was created": having made a file, in the languages of the window. */
const MADE = new RegExp(
  [
    "(?<!\\p{L})(?:(?:i(?:['’]ve)?|we(?:['’]ve)?|have|has|been|was|is|are|were|and) (?:also |just |now )?(?:saved|created|written|wrote|exported|generated|produced|prepared|made|built)|(?:saved|created|exported|generated) (?:as|to|in|under)|^\\W*(?:saved|created|done))(?!\\p{L})",
    '(?<!\\p{L})(?:ai|été|est) (?:enregistré|créé|sauvegardé|généré|exporté|préparé)',
    '(?<!\\p{L})(?:gespeichert|erstellt|erzeugt|exportiert)(?!\\p{L})',
    '(?<!\\p{L})(?:he|ha|se ha|fue) (?:guardado|creado|generado|exportado)|(?<!\\p{L})(?:guardé|creé|salvei|criei|gerei|exportei|foi (?:salvo|criado|gerado))',
    'kaydettim|oluşturdum|hazırladım|kaydedildi|oluşturuldu|сохранил|создал|сохранён|сохранен|حفظت|أنشأت|تم (?:حفظ|إنشاء)',
    '(?:सहेज|बना) (?:दी|दिया|ली|लिया)|保存しました|作成しました|저장했|만들었|작성했',
  ].join('|'),
  'iu',
);
const NOT_MADE =
  /(?<!\p{L})(?:not|no|never|can|could|would|will|if|unless|unable|failed|before|earlier|already|you|your|nicht|kein\p{L}*|wenn|pas|si|non|não|nunca|не|нет|если|لم|لا|لن|değil|yok|eğer)(?!\p{L})|n['’]t(?!\p{L})|नहीं|अगर|ない|ません|않|못|없/iu;

const SENTENCES = /[^\n]+?(?:[.!?؟。](?=\s|$)|\n|$)/g;

/** The names of the files; what is hedged or said of others is left out. */
export function filesClaimed(reply: string): string[] {
  const sentences =
    reply
      .replace(ADDRESS, '')
      .match(SENTENCES)
      ?.filter((sentence) => MADE.test(sentence) && !NOT_MADE.test(sentence)) ?? [];
  return [...new Set(sentences.flatMap((sentence) => sentence.match(FILE) ?? []))];
}
