/** What texts in the languages of databases take away, and which only ask. */
import { type Rule, told } from './rule';

const DROPS = [
  /\bdrop\s+(?:column|database|extension|function|keyspace|materialized|owned|role|schema|table|tablespace|user|view)\b|\bdrop\s[^;]{1,200}\scascade\b/i,
  /\balter\s+table\s[^;]{1,200}\bdrop\s+(?!constraint|default|index|key|primary|foreign|not\b)\w/i,
  /\btruncate\s+table\b|\bflush(?:all|db)\b|\bflyway:?clean|\bdrop_?database\(|\b(?:delete|update)_?many\(\s*(?:\{\s*\}|\))/i,
];
/** Each change of a table's rows, to its end. */
const CHANGES = /\b(?:delete\s+from|update\s+(?:only\s+)?[\w."`]+(?:\s+(?:as\s+)?\w+)?\s+set)\s[^;]*/gi;
/** A condition that names a column and what stands there fits some rows; "1=1", "id > 0" and "or" may fit all. */
const FITS_SOME = /\bwhere\s+\(?[a-z_][\w."`()]*\s*(?!<>|>=?\s*[01]\b)(?:[<=>]|between\b|in\b|is\s+null)(?!.*\bor\b)/is;

/** Whether a text takes away more than a few rows. */
export const dropsData = (text: string) =>
  DROPS.some((drop) => drop.test(text)) || (text.match(CHANGES) ?? []).some((change) => !FITS_SOME.test(change.replace(/'[^']*'/g, "''")));

/** Their clients, which have shorter words for it, too, and can send a table away. */
export const CLIENTS = 'clickhouse-client createdb duckdb litecli mariadb mongosh mycli mysql pgcli psql redis-cli sqlcmd sqlite3 usql';
const LOSES = /\bto\s+(?:program\b|'\w+:\/\/)|\btruncate\s+\w|\bshutdown nosave|\.(?:drop\w*|remove)\((?:\{\s*\}|\))/i;
/** Told this, a client changes nothing there. */
export const onlyAsks = (words: readonly string[]) =>
  words.some((text) => /^(?:db\.\w+\.)?(?:\w+dump|count|describe|explain|find|get|info|keys|ping|select|show)\w*(?:$|[\s(])(?!.*;\s*\w)/is.test(text));
/** On another computer it may only ask. */
export const client: Rule = (args, input) =>
  [...args, ...input].some((text) => dropsData(text) || LOSES.test(text)) ||
  (told(/ (?:-[hS]|--host)[ =]?(?!localhost|127\.|\/)\w/)(args) && !onlyAsks([...args, ...input]));
