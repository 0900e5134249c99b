/** Files dragged anywhere onto the window are attached to the message being written. */
import { type ComposerHandle, DropOverlay } from '@agent-vantle/ui';
import { type RefObject, useEffect, useEffectEvent, useState } from 'react';
import { t } from '../../i18n';
import { skillCandidate, useSkillDrop } from '../../settings/skill-drop';

const holdsFiles = (event: DragEvent) => event.dataTransfer?.types.includes('Files') ?? false;

export function FileDrop({ composer }: { composer: RefObject<ComposerHandle | null> }) {
  const [dragging, setDragging] = useState(false);
  const { ask, dialog } = useSkillDrop();
  const take = useEffectEvent(async (transfer: DataTransfer) => {
    const files = [...transfer.files];
    const attach = () => composer.current?.attach(files);
    const candidate = skillCandidate(transfer);
    // What is no skill is a file like others.
    if (!candidate || (await ask(candidate, { label: t('Attach it to the message instead'), act: attach }))) attach();
  });
  useEffect(() => {
    // The next element is entered before the last one is left, so leaving the newest leaves the window.
    // Counting them would go wrong where an answer redraws: an element that is gone reports no leaving.
    let newest: EventTarget | null = null;
    const enter = (event: DragEvent) => {
      if (!holdsFiles(event)) return;
      newest = event.target;
      setDragging(true);
    };
    const leave = (event: DragEvent) => {
      if (event.target === newest) setDragging(false);
    };
    const over = (event: DragEvent) => {
      if (holdsFiles(event)) event.preventDefault();
    };
    const drop = (event: DragEvent) => {
      // Otherwise the window would open the file in place of this page.
      event.preventDefault();
      setDragging(false);
      if (event.dataTransfer?.files.length) void take(event.dataTransfer);
    };
    const listeners = { dragenter: enter, dragleave: leave, dragover: over, drop };
    for (const [type, listener] of Object.entries(listeners)) window.addEventListener(type, listener as EventListener);
    return () => {
      for (const [type, listener] of Object.entries(listeners)) window.removeEventListener(type, listener as EventListener);
    };
  }, []);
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
