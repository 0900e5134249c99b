/** Places that a text names, in Latin and Arabic letters. */

const PLACES: Record<string, readonly string[]> = {
  doha: ['doha', 'الدوحة'],
  qatar: ['qatar', 'قطر'],
  algeria: ['algeria', 'algérie', 'algerie', 'الجزائر'],
  algiers: ['algiers', 'alger'],
  oran: ['oran', 'وهران'],
  constantine: ['constantine', 'قسنطينة'],
  tunisia: ['tunisia', 'tunisie', 'تونس'],
  morocco: ['morocco', 'maroc', 'المغرب'],
  casablanca: ['casablanca', 'الدار البيضاء'],
  egypt: ['egypt', 'égypte', 'egypte', 'مصر'],
  cairo: ['cairo', 'le caire', 'القاهرة'],
  dubai: ['dubai', 'dubaï', 'دبي'],
  abudhabi: ['abu dhabi', 'أبوظبي', 'أبو ظبي'],
  uae: ['united arab emirates', 'émirats arabes unis', 'الإمارات'],
  saudi: ['saudi arabia', 'arabie saoudite', 'السعودية'],
  riyadh: ['riyadh', 'riyad', 'الرياض'],
  jeddah: ['jeddah', 'djeddah', 'جدة'],
  kuwait: ['kuwait', 'koweït', 'الكويت'],
  bahrain: ['bahrain', 'bahreïn', 'البحرين'],
  oman: ['oman', 'عمان', 'سلطنة عمان'],
  muscat: ['muscat', 'mascate', 'مسقط'],
  jordan: ['jordan', 'jordanie', 'الأردن'],
  lebanon: ['lebanon', 'liban', 'لبنان'],
  beirut: ['beirut', 'beyrouth', 'بيروت'],
  france: ['france', 'فرنسا'],
  paris: ['paris', 'باريس'],
  london: ['london', 'londres', 'لندن'],
  uk: ['united kingdom', 'royaume-uni', 'المملكة المتحدة'],
  usa: ['united states', 'états-unis', 'etats-unis', 'الولايات المتحدة'],
  newyork: ['new york', 'نيويورك'],
  turkey: ['turkey', 'turquie', 'تركيا'],
  istanbul: ['istanbul', 'إسطنبول'],
};

/** Arabic puts "the", "and", "in" and their like in front without a space. */
const pattern = (name: string) => (/[\u0600-\u06FF]/.test(name) ? `(?:في |[وبل])?(?:ال)?${name.replace(/^ال/, '')}` : name);

/**
 * Letters of any script are ruled out on both sides, because `\b` knows Latin letters only: "oran"
 * is not found in "orange", while "بالدوحة" still gives doha through the optional prefixes. There
 * is no `g` flag, so these shared patterns keep no position between two texts. Names go into the
 * pattern unescaped, so a new one with a dot or bracket would need escaping.
 */
const FINDERS = Object.entries(PLACES).map(([id, names]) => ({ id, finder: new RegExp(`(?<!\\p{L})(?:${names.map(pattern).join('|')})(?!\\p{L})`, 'iu') }));

/**
 * The first name in a place's list is the one shown in findings, so its order matters there. An id
 * that is not in the table is returned as it is.
 */
export const placeName = (id: string): string => PLACES[id]?.[0] ?? id;

/** The places' ids. */
export const places = (text: string): Set<string> => new Set(FINDERS.filter(({ finder }) => finder.test(text)).map(({ id }) => id));
