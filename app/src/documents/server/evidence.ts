/** Puts a chat's evidence where a document or workbook asks for it: a block or sheet that says "ledger". */
import { findEvidence } from '../../base/evidence/store';
import { expandLedger } from '../../base/evidence/tables';
import { project } from '../paths';

interface Table {
  type?: unknown;
  ledger?: unknown;
  columns?: string[];
  rows?: unknown[][];
}

const withHeader = ({ columns, ...table }: Table) => (columns ? { ...table, header: true, rows: [columns, ...(table.rows ?? [])] } : table);

export function withEvidence(given: Record<string, unknown>, chat?: string): Record<string, unknown> {
  const store = process.env.AV_EVIDENCE;
  if (!store || !(Array.isArray(given.blocks) || Array.isArray(given.sheets))) return given;
  const { blocks, sheets, ...rest } = expandLedger(given as { blocks?: Table[]; sheets?: Table[] }, findEvidence(store, project(), chat).ledger);
  return { ...rest, ...(blocks && { blocks: blocks.map(withHeader) }), ...(sheets && { sheets: sheets.map(withHeader) }) };
}
