/** A video that the agent made or found, played in the conversation. */
import { formatSize, IconButton, VideoCard } from '@agent-vantle/ui';
import type { UiFile } from '@agent-vantle/ui/rows';
import { useEffect, useState } from 'react';
import { call, host } from '../bridge';
import { isWebAddress } from '../chat/conversation/project-paths';
import { attempt, saveCopy, saveFromWeb } from '../file-actions';
import { t } from '../i18n';
import { useChat } from '../store';

interface Video {
  address: string;
  poster: string;
  size: string;
}

const UNKNOWN: Video = { address: '', poster: '', size: '' };

/** Another text when the file was made anew, which the chat's changes tell; undefined until it is known. */
function useVersion(chatId: string, folder: string, reference: string): string | undefined {
  const changes = useChat(chatId, (chat) => chat.changes);
  const [version, setVersion] = useState<string>();
  // Each change may be one of this file.
  useEffect(() => {
    let wanted = true;
    const learn = (now: string) => wanted && setVersion(now);
    call(host().engine.fileVersion(folder, reference)).then(learn, () => learn(''));
    return () => {
      wanted = false;
    };
  }, [folder, reference, changes]);
  return version;
}

function useVideo(chatId: string, folder: string, reference: string): { video: Video; failed: boolean } {
  const version = useVersion(chatId, folder, reference);
  const [video, setVideo] = useState(UNKNOWN);
  const [failed, setFailed] = useState(false);
  useEffect(() => {
    if (version === undefined) return undefined;
    let wanted = true;
    setVideo(UNKNOWN);
    setFailed(false);
    const load = async () => {
      const { url, file, size } = await call(host().engine.mediaUrl(folder, reference));
      if (!wanted) return;
      setVideo({ address: url, poster: '', size: formatSize(size) });
      const poster = await host()
        .fileThumbnail(file)
        .catch(() => null); // the player shows its first frame instead
      if (wanted && poster?.startsWith('data:image/')) setVideo((now) => ({ ...now, poster }));
    };
    load().catch(() => wanted && setFailed(true));
    return () => {
      wanted = false;
    };
  }, [folder, reference, version]);
  return { video, failed };
}

interface ChatVideoProps {
  file: UiFile;
  chat: { id: string; directory: string };
  /** Seen from the chat's folder where it lies inside. */
  path: string;
}

export function ChatVideo({ file, chat, path }: ChatVideoProps) {
  const { id, directory } = chat;
  const isRemote = isWebAddress(file.url);
  const { video, failed } = useVideo(id, directory, isRemote ? file.url : path);
  if (failed && !isRemote) {
    return (
      <p role="status" className="av-hint" dir="auto">
        {file.name}
      </p>
    );
  }
  const texts = {
    player: t('Video player'),
    expand: t('Expand video'),
    close: t('Close'),
    loading: t('Loading the video'),
    failed: t('The video could not be played.'),
    speed: t('Playback speed'),
  };
  const actions = (
    <>
      <IconButton icon="download" label={t('Download')} onClick={() => void (isRemote ? saveFromWeb(file.url, id) : saveCopy(directory, path, true))} />
      {!isRemote && (
        <>
          <IconButton icon="folder" label={t('Show in folder')} onClick={() => void attempt((engine) => engine.revealFile(directory, path))} />
          <IconButton icon="external" label={t('Open with the system player')} onClick={() => void attempt((engine) => engine.openFile(directory, path))} />
        </>
      )}
    </>
  );
  return <VideoCard src={video.address} poster={video.poster} name={file.name} texts={texts} actions={actions} failed={failed} sizeText={video.size} />;
}
