/** The checks of turns, each in a module of its own. */

import { evidenceFolder } from '../../../base/evidence/store';
import type { Parts, Subsystem } from '../../subsystem';
import type { TurnChecksFactory } from '../host/options';
import { createEvidence } from './evidence';
import { createGates } from './gates';
import { joinChecks } from './join';
import { createServiceLedger } from './ledger';
import { createVersions } from './versions';
import { createVideo, type VideoNeeds } from './video';

export type CheckParts = Pick<Parts, 'runtime' | 'config' | 'askService' | 'gatewayOrigin' | 'resourcesDir'> & Pick<VideoNeeds, 'tools' | 'adopt'>;

export function createChecks(parts: CheckParts): Subsystem {
  // Made once, outside the factories, so that every host the checks are created for feeds one
  // queue and one queue file. `observe` can be handed on by itself because it does not use `this`.
  const ledger = createServiceLedger(parts);
  /** Records first, then those that judge a finished turn. */
  const checks: TurnChecksFactory[] = [
    () => ({ observe: ledger.observe }),
    createVersions,
    createEvidence(evidenceFolder(parts.config.HOME)),
    createVideo(parts),
    createGates,
  ];
  // The order of `checks` matters here: the first one to return a verdict ends the round, so the
  // gates speak only when none before them did.
  parts.runtime.offer({ options: () => ({ turnChecks: joinChecks(checks) }) });
  return {};
}
