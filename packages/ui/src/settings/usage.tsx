/** What was used of an allowance: the whole, day by day, and by model. */
import { type ReactNode, useId } from 'react';
import { useUiStrings } from '../strings';
import { clampPercent, formatPercent } from './percent';

export interface UsageSegment {
  key: string;
  label: string;
  /** Share of the allowance, 0 to 100. */
  percent: number;
  /** 1 to 3 are the chart's colours, 4 is muted, 5 warns. */
  tone: 1 | 2 | 3 | 4 | 5;
}

/**
 * The shares of the segments and what is left come from outside and need not add up to 100.
 */
interface AllowanceProps {
  leftPercent: number;
  caption: string;
  reset?: ReactNode;
  actions?: ReactNode;
  segments: readonly UsageSegment[];
  note?: ReactNode;
}

export function AllowanceSummary({ leftPercent, caption, reset, actions, segments, note }: AllowanceProps) {
  const strings = useUiStrings();
  // Clamped once here, so the figure, the bar, the label and the legend all start from the same
  // value.
  const left = clampPercent(leftPercent);
  // Each share is clamped before it is added, just as it is when drawn; otherwise the widths would
  // not fit the total.
  const total = segments.reduce((sum, { percent }) => sum + clampPercent(percent), left);
  // Dividing by at least 100 keeps a short sum honest: 20 used and 30 left fill half of the bar,
  // and the rest stays open. Above 100 everything shrinks in proportion, so with a total of 120 a
  // share of 30 becomes 25% and nothing overflows.
  const width = (percent: number) => ({ inlineSize: `${((clampPercent(percent) / Math.max(100, total)) * 100).toFixed(3)}%` });
  // The bar has the role of an image, so its parts are not read out one by one. This list, in the
  // order of the bar, becomes its label.
  const spoken = [...segments.map(({ label, percent }) => `${label} ${formatPercent(percent)}`), `${strings.left.toLowerCase()} ${formatPercent(left)}`];
  return (
    <div className="av-setcard av-allowance">
      <div className="av-allowance__top">
        <p className="av-allowance__figure">{formatPercent(left, 0)}</p>
        <div className="av-grow">
          <p>{caption}</p>
          {reset && <p className="av-allowance__reset">{reset}</p>}
        </div>
        {actions && <div className="av-row is-wrapping">{actions}</div>}
      </div>
      <div className="av-allowance__bar" role="img" aria-label={`${strings.monthlyAllowance}: ${spoken.join(strings.comma)}`}>
        {segments.map(({ key, percent, tone }) => (
          <span key={key} data-tone={tone} style={width(percent)} />
        ))}
        <span style={width(left)} />
      </div>
      <ul className="av-allowance__legend">
        {segments.map(({ key, label, percent, tone }) => (
          <li key={key}>
            <i data-tone={tone} />
            {label} <b>{formatPercent(percent)}</b>
          </li>
        ))}
        <li>
          <i />
          {strings.left} <b>{formatPercent(left)}</b>
        </li>
      </ul>
      {note}
    </div>
  );
}

/**
 * The heading text is the key, so the headings of one table must differ.
 */
const Heads = ({ columns }: { columns: readonly string[] }) => (
  <thead>
    <tr>
      {columns.map((column) => (
        <th key={column} scope="col">
          {column}
        </th>
      ))}
    </tr>
  </thead>
);

interface DailyProps {
  title: string;
  caption: string;
  /** Heads of the table that screen readers get: the day, and its share. */
  columns: readonly [string, string];
  /**
   * In the order in which they are drawn. The label is also the key of a bar and of its table row,
   * so no two days may share one.
   */
  days: readonly { label: string; percent: number }[];
}

/**
 * The bars and the axis are hidden from screen readers, which get the table instead. Days without
 * use keep their place among the bars but have no row in the table.
 */
export function DailyUsage({ title, caption, columns, days }: DailyProps) {
  const id = useId();
  // Bars are scaled to the busiest day, not to 100: shares of 2 and 8 stand 25% and 100% high. The
  // floor of 1 keeps tiny use from looking like a full day, as 0.5 alone reaches 50%, and gives an
  // empty list a peak to divide by.
  const peak = Math.max(1, ...days.map(({ percent }) => percent));
  // First, middle and last day: 30 days give indexes 0, 14 and 29. The set drops indexes that
  // coincide in short lists, and flatMap drops those that point at no day, as 0 and -1 do in an
  // empty list.
  const marks = [...new Set([0, Math.floor((days.length - 1) / 2), days.length - 1])].flatMap((at) => days[at]?.label ?? []);
  return (
    <section className="av-setcard av-daily" aria-labelledby={id}>
      <div className="av-daily__top">
        <h3 id={id}>{title}</h3>
        <span className="av-hint">{caption}</span>
      </div>
      <div className="av-daily__bars" aria-hidden>
        {days.map(({ label, percent }) => (
          <span
            key={label}
            title={`${label}: ${formatPercent(percent)}`}
            className={percent > 0 ? undefined : 'is-empty'}
            style={percent > 0 ? { blockSize: `${((percent / peak) * 100).toFixed(2)}%` } : undefined}
          />
        ))}
      </div>
      <div className="av-daily__axis" aria-hidden>
        {marks.map((label) => (
          <span key={label}>{label}</span>
        ))}
      </div>
      <div className="av-hidden">
        <table>
          <caption>{`${title}, ${caption}`}</caption>
          <Heads columns={columns} />
          <tbody>
            {days
              .filter(({ percent }) => percent > 0)
              .map(({ label, percent }) => (
                <tr key={label}>
                  <td>{label}</td>
                  <td>{formatPercent(percent)}</td>
                </tr>
              ))}
          </tbody>
        </table>
      </div>
    </section>
  );
}

export interface ModelShareRow {
  key: string;
  label: ReactNode;
  /**
   * Null puts the note in place of the meter; 0 is a known share and draws an empty meter with 0%.
   */
  percent: number | null;
  /**
   * Null leaves the cell empty, while 0 is written out.
   */
  requests: number | null;
  /** Stands where there is no share. */
  note?: ReactNode;
}

/**
 * The meter is hidden from screen readers because the same share stands beside it as text.
 * Requests are grouped by the page's language, such as 1,234 in English.
 */
export function ModelShare({ columns, rows }: { columns: readonly [string, string, string]; rows: readonly ModelShareRow[] }) {
  return (
    <table className="av-setcard av-modelshare">
      <Heads columns={columns} />
      <tbody>
        {rows.map(({ key, label, percent, requests, note }) => (
          <tr key={key}>
            <td>{label}</td>
            {percent === null ? (
              <td className="av-muted">{note}</td>
            ) : (
              <td>
                <span className="av-modelshare__meter">
                  <span className="av-meter" aria-hidden>
                    <span style={{ inlineSize: `${clampPercent(percent)}%` }} />
                  </span>
                  {formatPercent(percent)}
                </span>
              </td>
            )}
            <td>{requests?.toLocaleString(document.documentElement.lang || 'en')}</td>
          </tr>
        ))}
      </tbody>
    </table>
  );
}
