/** The screen of the next new chat: first a folder to work in, then the first words. */
import { type ComposerHandle, Icon, type IconName, Mark } from '@agent-vantle/ui';
import { type RefObject, useState } from 'react';
import { useConnectApps } from '../../connect/connect-apps';
import { basename, greeting } from '../../format';
import { ReverseEngineer, type StudySide } from '../../frame/study';
import { msg, t } from '../../i18n';
import { chooseFolder, setState, useFolder, useStore } from '../../store';
import { Dock } from '../dock';

/**
 * The limit of the recent folders that are listed. The store may hold more.
 */
const MOST_RECENT = 6;

/** Each writes the start of a message, for the person to finish. */
const STARTING_POINTS: readonly { icon: IconName; label: string; text: string }[] = [
  { icon: 'slides', label: msg('Create a presentation'), text: msg('Create a presentation about ') },
  { icon: 'globe', label: msg('Create a website'), text: msg('Create a one-page website for ') },
  { icon: 'image', label: msg('Generate an image'), text: msg('Create an image of ') },
];

/** The person's own words stay, and one start takes the place of another. */
function startWith(text: string, now: string): string {
  // The starts are compared in the current language, because that is how they were written into
  // the box. A start that the person has edited no longer matches and counts as their own words.
  const before = STARTING_POINTS.find((point) => now.startsWith(t(point.text)));
  // With "Create an image of a red fox" in the box, choosing the website cuts the old start and
  // gives "Create a one-page website for a red fox". With only "a red fox" there, nothing is cut
  // and the new start goes in front.
  return text + now.slice(before ? t(before.text).length : 0);
}

/**
 * The side serves as the list key and as the side on which the study dialog starts.
 */
const STUDIES: readonly { side: StudySide; icon: IconName; label: string }[] = [
  { side: 'app', icon: 'cube', label: msg('Reverse engineer an app') },
  { side: 'site', icon: 'code', label: msg('Reverse engineer a website') },
];

/**
 * Stands in place of the message box while no folder is connected. Choosing a folder or picking a
 * recent one needs no callback: EmptyState watches the store's folder and swaps this part for the
 * dock.
 */
function ConnectFolder() {
  // With no recent folders the whole second section is left out, heading included. The full path
  // stands under each name, since two folders may share a base name.
  const recent = useStore((state) => state.recentFolders);
  return (
    <section className="av-connect" aria-labelledby="av-connect-title">
      <div className="av-connect__lead">
        <span className="av-card__icon">
          <Icon name="folder-plus" />
        </span>
        <h2 id="av-connect-title">{t('Connect a folder')}</h2>
        <p>{t('Each chat works inside the folder it was started in. Agent Vantle asks before it changes files or runs commands.')}</p>
        <button type="button" className="av-btn is-accent" onClick={() => void chooseFolder()}>
          <Icon name="folder" />
          {t('Connect a folder')}
        </button>
      </div>
      {recent.length > 0 && (
        <div className="av-connect__recent">
          <h3 className="av-label">{t('Recent folders')}</h3>
          <ul>
            {recent.slice(0, MOST_RECENT).map(({ path }) => (
              <li key={path}>
                <button type="button" onClick={() => useFolder(path)}>
                  <Icon name="folder" />
                  <span dir="auto">{basename(path)}</span>
                  <small className="av-cut-start">
                    <bdi dir="ltr">{path}</bdi>
                  </small>
                </button>
              </li>
            ))}
          </ul>
        </div>
      )}
    </section>
  );
}

/**
 * The greeting is always there, and what follows depends on the folder: the dock with its
 * suggestions, or the offer to connect one. The suggestions reach the message box through the
 * composer handle that the dock receives, so they are drawn only together with it.
 */
export function EmptyState({ composer }: { composer: RefObject<ComposerHandle | null> }) {
  // Reduced to a boolean, so changing from one folder to another doesn't by itself render this
  // screen again.
  const hasFolder = useStore((state) => Boolean(state.folder));
  // The hook is called in both cases, as hooks must be, and is told whether there is a folder. Its
  // banner and popup are placed only in the branch with the dock.
  const { banner, popup } = useConnectApps(hasFolder);
  // Both the open state and the side of the study dialog: null is closed. While closed, the dialog
  // is handed 'app' as its start, because it needs some side. The request it produces goes into
  // the message box with putBack and is not sent from here.
  const [study, setStudy] = useState<StudySide | null>(null);
  return (
    <div className="av-start">
      <div className="av-start__column">
        <h1 className="av-display av-start__greeting">
          <Mark />
          {greeting()}
        </h1>
        {hasFolder ? (
          <>
            <div className="av-start__dock">
              {banner}
              <Dock large composer={composer} />
            </div>
            {popup}
            <ul className="av-start__points">
              {STARTING_POINTS.map(({ icon, label, text }) => (
                <li key={label}>
                  <button type="button" className="av-chip is-boxed" onClick={() => composer.current?.setDraft((now) => startWith(t(text), now))}>
                    <Icon name={icon} />
                    {t(label)}
                  </button>
                </li>
              ))}
              <li>
                <button type="button" className="av-chip is-boxed" onClick={() => setState({ view: { name: 'design' } })}>
                  <Icon name="wand" />
                  {t('Pick a design style')}
                </button>
              </li>
              {STUDIES.map(({ side, icon, label }) => (
                <li key={side}>
                  <button type="button" className="av-chip is-boxed" onClick={() => setStudy(side)}>
                    <Icon name={icon} />
                    {t(label)} <span className="av-badge is-accent">{t('New')}</span>
                  </button>
                </li>
              ))}
            </ul>
            <ReverseEngineer
              open={study !== null}
              start={study ?? 'app'}
              onClose={() => setStudy(null)}
              onRequest={(text) => composer.current?.putBack(text)}
            />
          </>
        ) : (
          <ConnectFolder />
        )}
      </div>
    </div>
  );
}
