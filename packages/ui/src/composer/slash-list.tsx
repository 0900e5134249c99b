import type { SlashItem } from './types';

const MOST_SHOWN = 8;

/** The skills that a lone "/word" may mean. */
export function matchingSlashItems(text: string, items: readonly SlashItem[] = []): SlashItem[] {
  const typed = /^\/(\S*)$/.exec(text)?.[1]?.toLowerCase();
  if (typed === undefined) return [];
  return items.filter(({ key }) => key.toLowerCase().includes(typed)).slice(0, MOST_SHOWN);
}

export function SlashList({ items, onPick }: { items: SlashItem[]; onPick(item: SlashItem): void }) {
  return (
    <div role="listbox" aria-label="Skills" className="av-slash">
      {items.map((item) => (
        <button key={item.key} type="button" role="option" aria-selected={false} className="av-menu__item" onClick={() => onPick(item)}>
          <span className="av-ltr">/{item.key}</span>
          {item.hint && (
            <span className="av-hint av-cut">
              <bdi>{item.hint}</bdi>
            </span>
          )}
        </button>
      ))}
    </div>
  );
}
