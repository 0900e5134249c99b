/** A skill that the agent proposes. It is written only when the person saves it. */
import { legible } from '@agent-vantle/contract';
import { isText } from '@agent-vantle/contract/reading';
import { ExactCommand, Icon, isTooLong, TextLimit } from '@agent-vantle/ui';
import { useEffect, useEffectEvent, useId } from 'react';
import { host } from '../bridge';
import { hostErrorText } from '../host-errors';
import { t } from '../i18n';
import { getState, setState, useStore } from '../store';
import { type Proposal, type ProposedSkill, proposalKey } from '../store/proposals';

const LONGEST_DESCRIPTION = 240;
const LONGEST_INSTRUCTIONS = 16_384;

/**
 * What holds for a proposal until something about it changes. The store has no entry before then,
 * so both the reading in SkillCard and its set fall back to this, with the proposed skill as the
 * draft.
 */
const UNTOUCHED = { editing: false, saving: 'ready', message: '' } as const;

/** Reads the proposal that a tool's answer holds. */
export function parseSkill(output: string): ProposedSkill | null {
  // The match is not greedy, so of several blocks in one answer the first is read.
  const marked = /<skill_proposal>([\s\S]*?)<\/skill_proposal>/.exec(output)?.[1];
  if (marked === undefined) return null;
  let given: Record<string, unknown> | null;
  try {
    given = JSON.parse(marked);
  } catch {
    return null;
  }
  // The JSON may also be a bare null, hence the optional access; once the name has passed as text,
  // given can't be null. Name and instructions are required, while the other fields are emptied or
  // left out when they have the wrong type.
  if (!isText(given?.name) || !isText(given.instructions)) return null;
  const { name, description, instructions, warnings, source, folder } = given;
  return {
    name,
    instructions,
    description: isText(description) ? description : '',
    ...(Array.isArray(warnings) ? { warnings: warnings.filter(isText) } : {}),
    ...(isText(source) && source ? { source } : {}),
    ...(isText(folder) && folder ? { folder } : {}),
  };
}

/** `row` tells the chat's proposals apart. */
export function SkillCard({ skill, chatId, row }: { skill: ProposedSkill; chatId: string; row: string }) {
  const id = useId();
  const key = proposalKey(chatId, row);
  // Kept with the chat: what was written here is there when the person comes back to it.
  const { draft, editing, saving, message } = useStore(({ proposals }) => proposals[key]) ?? { ...UNTOUCHED, draft: skill };
  // Builds on the entry that the store holds at the time of the call, not on the one last drawn,
  // so a change made after an await keeps what was written meanwhile. The first change creates the
  // entry.
  const set = (change: Partial<Proposal>) =>
    setState(({ proposals }) => ({ proposals: { ...proposals, [key]: { ...(proposals[key] ?? { ...UNTOUCHED, draft: skill }), ...change } } }));
  const { name, description, instructions } = draft;
  // An imported skill may say more: that stands in its instructions as well.
  const isOver = (description !== skill.description && isTooLong(description, LONGEST_DESCRIPTION)) || isTooLong(instructions, LONGEST_INSTRUCTIONS);
  const isComplete = description.trim() !== '' && instructions.trim() !== '';

  // It may have been removed in the settings since.
  const look = useEffectEvent(async () => {
    // Only a card that says it is saved can be out of date here; the others need no list of
    // skills.
    if (saving !== 'saved') return;
    const skills = await host()
      .skillsList()
      .catch(() => null);
    // A failed request gives null and proves nothing, so the card then stays as it is. The draft's
    // name is trimmed and put in lower case first: My-Skill matches a listed my-skill.
    const isGone = skills && !skills.some((one) => one.name === name.trim().toLowerCase());
    // The state is read again because the person may have edited the skill while the list was on
    // its way, which has already set it back to ready.
    if (isGone && getState().proposals[key]?.saving === 'saved') set({ saving: 'ready', message: '' });
  });
  // Runs when the card appears, not at each change. As an effect event, look reads the current
  // values without being a dependency.
  useEffect(() => void look(), []);

  // Changing a saved skill makes it ready again and clears the message, since the saved text is no
  // longer the one shown; this also turns the save button back on. In any other state, saving and
  // message stay as they are.
  const edit = (change: Partial<ProposedSkill>) => set({ draft: { ...draft, ...change }, ...(saving === 'saved' && { saving: 'ready', message: '' }) });
  const save = async () => {
    // Busy turns off both buttons, so a second click can't send a second request.
    set({ saving: 'busy', message: '' });
    // A rejected request becomes an answer with an empty error, which leads to the general message
    // below. The folder comes from the proposal, as the card has no field for it.
    const answer = await host()
      .skillsSaveProposed({ name, description, instructions, ...(skill.folder ? { folder: skill.folder } : {}) })
      .catch(() => ({ ok: false as const, error: '' }));
    const kept = answer.ok && answer.kept ? ` ${t('A copy of the earlier one is kept in {folder}.', { folder: answer.kept })}` : '';
    // Success also closes the editor. After a failure it stays as it was, with the draft kept for
    // another try.
    if (answer.ok) set({ saving: 'saved', editing: false, message: t('Skill saved. It is ready in new chats.') + kept });
    else set({ saving: 'ready', message: answer.error ? hostErrorText(answer.error) : t('The skill was not saved.') });
  };

  return (
    <section role="group" aria-label={`${t('New skill')}${t(': ')}${name}`} className="av-card av-skill">
      <div className="av-card__head">
        <span className="av-card__icon">
          <Icon name="book" />
        </span>
        <div className="av-grow">
          <h3>
            {t('New skill') + t(': ')}
            <bdi dir="ltr">{name}</bdi>
          </h3>
          {!editing && <p dir="auto">{legible(description)}</p>}
        </div>
      </div>
      {editing ? (
        <>
          <div className="av-field">
            <label className="av-label" htmlFor={`${id}-when`}>
              {t('When to use it')}
            </label>
            <input id={`${id}-when`} className="av-input" dir="auto" value={description} onChange={({ target }) => edit({ description: target.value })} />
            {description !== skill.description && <TextLimit text={description} most={LONGEST_DESCRIPTION} />}
          </div>
          <div className="av-field">
            <label className="av-label" htmlFor={`${id}-how`}>
              {t('Instructions')}
            </label>
            <textarea
              id={`${id}-how`}
              className="av-input"
              dir="auto"
              rows={12}
              spellCheck={false}
              value={instructions}
              onChange={({ target }) => edit({ instructions: target.value })}
            />
            <TextLimit text={instructions} most={LONGEST_INSTRUCTIONS} />
          </div>
        </>
      ) : (
        <ExactCommand text={legible(instructions)} dir="auto" />
      )}
      {skill.source && (
        <p className="av-hint">
          {t('From')} <bdi dir="ltr">{skill.source}</bdi>
        </p>
      )}
      {skill.warnings && skill.warnings.length > 0 ? (
        <div role="note" className="av-skill__warnings">
          <b>{t('Check before saving')}</b>
          <ul>
            {skill.warnings.map((warning) => (
              <li key={warning} dir="auto">
                {warning}
              </li>
            ))}
          </ul>
        </div>
      ) : (
        skill.source && <p className="av-hint">{t('The safety check found nothing risky.')}</p>
      )}
      <div className="av-card__actions">
        <button type="button" className="av-btn is-accent" disabled={saving !== 'ready' || !isComplete || isOver} onClick={() => void save()}>
          {saving === 'busy' ? t('Saving…') : saving === 'saved' ? t('Saved') : t('Save skill')}
        </button>
        <button type="button" className="av-btn" disabled={saving === 'busy' || (editing && isOver)} onClick={() => set({ editing: !editing })}>
          {editing ? t('Done editing') : t('Edit')}
        </button>
      </div>
      {message && (
        <p role={saving === 'saved' ? 'status' : 'alert'} className={saving === 'saved' ? 'av-hint' : 'av-error'}>
          {message}
        </p>
      )}
    </section>
  );
}
