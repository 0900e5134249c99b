/** What texts in the languages of databases take away, and which only ask. */

const DROPS =
  /\bdrop\s+(?:table|database|schema|column|owned|tablespace|keyspace|extension|user|role)\b|\balter\s+table\b[^;]*\bdrop\s+(?!constraint|default|index|key|primary|foreign|not\b)\S|\btruncate\s+table\b|\bdrop\s[^;]{1,200}\scascade\b|\bcopy\s[^;]{1,500}\s(?:program\s*'|to\s*'\w+:\/\/)|\.(?:flush(?:all|db)|drop_?database|terminate_instances|all\(\)\.delete)\(|::truncate\(/i;
/** Changes of a table's rows, with the condition that they name, if any. */
const DELETED =
  /\bdelete\s+from\s+[\w."`[\]]+(?:\s+(?:as\s+)?(?!where\b|using\b)\w+)?(?:\s+using\s[^;']*?)?(?:\s+where\b((?:'[^']*'|[^;'])*))?(?=\s*(?:[;'"`)]|(?:limit|order|returning)\b|$))/gi;
const UPDATED = /\bupdate\s+(?:only\s+)?[\w."`[\]]+(?:\s+(?:as\s+)?\w+)?\s+set\s+[\w."`]+\s*=(?:'[^']*'|[^;'])*?(?:\bwhere\b((?:'[^']*'|[^;'])*))?(?=;|$)/gi;
/** A condition that every row fits: it names no column, or asks only that there is something in one. */
const fitsAll = (condition: string) =>
  condition
    .replace(/'[^']*'/g, (text) => (/^'%+'$/.test(text) ? '%' : '0'))
    .replace(/[()]/g, ' ')
    .split(/\bor\b/i)
    .some((part) => {
      const names = part.replace(/\b(?:true|false|not|null|is|and|like|in|between)\b/gi, '').match(/[a-z_]\w*/gi);
      return !names || /^([\w.]+)\s*(?:=|[<>]=)\s*\1$|^[\w.]+\s*(?:is\s+not\s+null|like\s+%|>\s*-\d+|>=?\s*0)$/i.test(part.trim());
    });
/** More than a row: a table, a column, or every row there is. */
export const dropsData = (given: string) => {
  const text = given.replace(/\/\*[\s\S]*?\*\//g, ' ');
  return DROPS.test(text) || [...text.matchAll(DELETED), ...text.matchAll(UPDATED)].some(([, condition]) => condition === undefined || fitsAll(condition));
};

/** Told this, a client of a database changes nothing there. */
export const onlyAsks = (text: string) =>
  /^(?!.*\b(?:alter|call|create|del(?:ete)?|drop|grant|insert|into|set|update)\b)(?:\w+dump|.*\b(?:count|describe|explain|find|get|info|keys|ping|select|show))\b/is.test(
    text,
  );
