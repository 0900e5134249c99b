/** Files dragged anywhere onto the window are attached to the message being written. */
import { type ComposerHandle, DropOverlay } from '@agent-vantle/ui';
import type { RefObject } from 'react';
import { useFileDrag } from '../../file-drag';
import { t } from '../../i18n';
import { skillCandidate, useSkillDrop } from '../../settings/skill-drop';

export function FileDrop({ composer }: { composer: RefObject<ComposerHandle | null> }) {
  const { ask, dialog } = useSkillDrop();
  const dragging = useFileDrag((transfer) => {
    const files = [...transfer.files];
    const attach = () => composer.current?.attach(files);
    const candidate = skillCandidate(transfer);
    if (!candidate) attach();
    // What turns out to be no skill is a file like others.
    else void ask(candidate, { label: t('Attach it to the message instead'), act: attach }).then((refusal) => refusal && attach());
  });
  return (
    <>
      <DropOverlay
        visible={dragging}
        title={t('Drop files to attach')}
        detail={t('Documents are read on this computer. Nothing is uploaded until you send.')}
      />
      {dialog}
    </>
  );
}
