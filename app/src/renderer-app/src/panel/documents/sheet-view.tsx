/*
 * Draws a previewed workbook as one table at a time, with a row of tabs when it has more than one
 * sheet. The chosen sheet is held as an index, which is checked against the sheets at each
 * drawing; a click or an arrow key on the tabs changes it. The table is memoised, so choosing the
 * sheet that is already shown does not draw its cells again.
 */
import type { PreviewSheet } from '@agent-vantle/contract';
import { type KeyboardEvent, memo, useId, useRef, useState } from 'react';
import { t } from '../../i18n';

/**
 * Cells that match get a class of their own: "1 234,50 €" does, "N/A" and an empty cell do not.
 */
const NUMBER = /^-?[\d.,%\s$€£]+$/;
const LETTERS = 26;

/**
 * There is no letter for zero, hence the minus one: 59 is 2 times 26 and 7, so index 1 gives B,
 * index 7 gives H, and the name is BH.
 */
export const columnName = (index: number): string =>
  index < LETTERS ? String.fromCharCode(65 + index) : columnName(Math.floor(index / LETTERS) - 1) + columnName(index % LETTERS);

const Table = memo(function Table({ sheet: { name, rows, rtl, totalRows, totalColumns } }: { sheet: PreviewSheet }) {
  // The longest row sets the columns, and shorter rows are filled with empty cells. A sheet
  // without rows still gets column A.
  const width = rows.reduce((most, row) => Math.max(most, row.length), 1);
  const columns = Array.from({ length: width }, (_, index) => columnName(index));
  return (
    <>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys scroll it */}
      <div className="av-sheet" dir={rtl ? 'rtl' : 'ltr'} tabIndex={0} role="region" aria-label={name}>
        <table>
          <thead>
            <tr>
              <td />
              {columns.map((column) => (
                <th key={column} scope="col">
                  {column}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {rows.map((row, index) => (
              <tr key={`${index}`}>
                <th scope="row">{index + 1}</th>
                {columns.map((column, at) => {
                  const text = row[at] ?? '';
                  return (
                    <td key={column} dir="auto" className={NUMBER.test(text) ? 'is-number' : undefined}>
                      {text}
                    </td>
                  );
                })}
              </tr>
            ))}
          </tbody>
        </table>
      </div>
      {(totalRows > rows.length || totalColumns > width) && (
        <p className="av-hint">{t('Showing {rows} of {total} rows. Open the file to see everything.', { rows: rows.length, total: totalRows })}</p>
      )}
    </>
  );
});

export function SheetView({ sheets }: { sheets: PreviewSheet[] }) {
  const id = useId();
  const [chosen, choose] = useState(0);
  const tabs = useRef<HTMLDivElement>(null);
  // The sheets may have become fewer since the choice was made; then the first is shown.
  const at = sheets[chosen] ? chosen : 0;
  const sheet = sheets[at];
  if (!sheet) return <p className="av-preview__state">{t('This workbook has no sheets.')}</p>;

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'ArrowRight' && event.key !== 'ArrowLeft') return;
    event.preventDefault();
    // In a right-to-left window the left arrow goes forward.
    const forward = (event.key === 'ArrowRight') !== (document.documentElement.dir === 'rtl');
    // Adding the length keeps the remainder from going below zero: left from the first of two is
    // (0 - 1 + 2) % 2 = 1.
    const next = (at + (forward ? 1 : -1) + sheets.length) % sheets.length;
    choose(next);
    (tabs.current!.children[next] as HTMLElement).focus();
  };
  return (
    <div className="av-workbook">
      {sheets.length > 1 && (
        <div ref={tabs} role="tablist" aria-label={t('Sheets')} className="av-tabs" onKeyDown={onKeyDown}>
          {sheets.map(({ name }, index) => (
            <button
              key={`${index}`}
              type="button"
              role="tab"
              dir="auto"
              aria-selected={index === at}
              aria-controls={index === at ? id : undefined}
              tabIndex={index === at ? 0 : -1}
              onClick={() => choose(index)}
            >
              {name}
            </button>
          ))}
        </div>
      )}
      <div id={id} role={sheets.length > 1 ? 'tabpanel' : undefined} className="av-workbook__sheet">
        <Table key={at} sheet={sheet} />
      </div>
    </div>
  );
}
