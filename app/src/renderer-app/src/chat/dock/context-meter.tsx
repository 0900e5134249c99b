/*
 * Shows how full the model's context is, as a ring with a count that opens a card with the
 * details. The latest token counts of the active chat and the window of the model that answered
 * last go through `contextUse`, whose result feeds both the button and the card. The percentage is
 * measured against the whole window, while the warning level goes by the smaller working memory,
 * so a ring that looks nearly empty can already warn.
 */
import { formatPercent, Icon, usePopover } from '@agent-vantle/ui';
import { language, t } from '../../i18n';
import { chatOf, latestTokens, type TokenUse, useStore } from '../../store';

/** The window of the service's own models. */
const CONTEXT_WINDOW = 1_048_576;
/** Near this the engine summarises the chat, so the warnings go by it. */
const WORKING_MEMORY = 200_000;

/**
 * Rounds to the nearest thousand: 159,999 gives 160K, while 999 stays as it is.
 */
const short = (count: number) => (count >= 1_000 ? `${Math.round(count / 1_000)}K` : String(count));
/**
 * Rounds down, so that a window of 1,048,576 reads 1M.
 */
const shortWindow = (count: number) => (count >= 1_000_000 ? `${Math.floor(count / 1_000_000)}M` : short(count));
const percent = (share: number) => Math.round(share * 100);

/**
 * `used` drives the share and the level, while `remembered` is the cached part of what was read
 * and leaves the answer's tokens out.
 */
export function contextUse({ cached, fresh, used }: TokenUse, whole = CONTEXT_WINDOW) {
  // Capped, so that 2,000,000 tokens in the default window show as 100% and the arc never passes a
  // full circle.
  const share = Math.min(1, used / whole);
  // A window smaller than the working memory takes its place: 27,000 of 32,768 is 0.82, which is
  // high.
  const near = used / Math.min(WORKING_MEMORY, whole);
  const read = cached + fresh;
  return {
    share,
    percent: percent(share),
    level: near >= 0.95 ? 'full' : near >= 0.8 ? 'high' : 'ok',
    read,
    remembered: read > 0 ? percent(cached / read) : 0,
  };
}

function Ring({ share, size, radius, least }: { share: number; size: number; radius: number; least: number }) {
  // The dash is the visible arc, and the gap after it is a whole circumference, so no second dash
  // appears. With radius 8 the circumference is about 50.3; a share of 0.01 would give 0.5 and is
  // drawn as `least`, 1.5, to stay visible.
  const around = 2 * Math.PI * radius;
  const circle = { cx: size / 2, cy: size / 2, r: radius };
  return (
    <svg viewBox={`0 0 ${size} ${size}`} width={size} height={size} className="av-ring" aria-hidden>
      <circle {...circle} />
      <circle
        {...circle}
        className="av-ring__arc"
        strokeDasharray={`${Math.max(least, share * around)} ${around}`}
        transform={`rotate(-90 ${circle.cx} ${circle.cy})`}
      />
    </svg>
  );
}

export function ContextMeter() {
  const tokens = useStore((state) => latestTokens(chatOf(state, state.activeId).messages));
  // The window follows the last assistant message that names a model, not the model now picked. A
  // model missing from the list falls back to the default window.
  const whole = useStore(({ models, ...state }) => {
    const answer = chatOf(state, state.activeId).messages.findLast((message) => message.role === 'assistant' && message.model);
    const model = answer?.role === 'assistant' ? answer.model : null;
    return models.find(({ id }) => id === model)?.contextWindow ?? CONTEXT_WINDOW;
  });
  const menu = usePopover<HTMLButtonElement>('up');
  // Must stay below the hooks, which React needs in the same order on each render.
  if (!tokens) return null;
  const use = contextUse(tokens, whole);
  // One list feeds both the bar and the legend, so their order and colours stay matched.
  const segments = [
    ['cached', tokens.cached, t('Remembered from earlier: {n}', { n: short(tokens.cached) })],
    ['fresh', tokens.fresh, t('New in this step: {n}', { n: short(tokens.fresh) })],
    ['output', tokens.output, t('Answer: {n}', { n: short(tokens.output) })],
  ] as const;
  return (
    <>
      <button
        ref={menu.trigger}
        type="button"
        className="av-chip av-context"
        data-level={use.level}
        aria-label={t('Context used: {pct}%', { pct: use.percent })}
        aria-haspopup="dialog"
        aria-expanded={menu.open}
        onClick={menu.toggle}
      >
        <Ring share={use.share} size={20} radius={8} least={1.5} />
        <span className="av-context__count av-number av-ltr">
          {short(tokens.used)} / {shortWindow(whole)}
        </span>
      </button>
      {menu.open && (
        <div ref={menu.panel} tabIndex={-1} role="dialog" aria-label={t('Context window')} className="av-menu av-contextcard">
          <div>
            <div className="av-contextcard__head" data-level={use.level}>
              <span className="av-contextcard__ring">
                <Ring share={use.share} size={44} radius={18} least={2} />
                <strong className="av-number">{formatPercent(use.percent, 0)}</strong>
              </span>
              <div>
                <strong>{t('Context window')}</strong>
                <p className="av-hint av-number">
                  {t('{used} of {limit} tokens', { used: tokens.used.toLocaleString(language()), limit: whole.toLocaleString(language()) })}
                </p>
              </div>
            </div>
            <div className="av-contextcard__bar">
              {segments.map(([kind, count]) => (
                <span key={kind} className={`is-${kind}`} style={{ inlineSize: `${Math.max(0, (count / whole) * 100)}%` }} />
              ))}
            </div>
            <div className="av-contextcard__scale av-hint" aria-hidden>
              <span>0</span>
              <span>{shortWindow(whole)}</span>
            </div>
            <div className="av-contextcard__legend">
              {segments.map(([kind, , text]) => (
                <p key={kind}>
                  <span className={`av-contextcard__key is-${kind}`} />
                  {text}
                </p>
              ))}
            </div>
            {use.read > 0 && (
              <p className="av-contextcard__note">
                <Icon name="bolt" />
                {t('{pct}% came from memory, which is fast and light on your balance.', { pct: use.remembered })}
              </p>
            )}
          </div>
        </div>
      )}
    </>
  );
}
