/** A video that the agent made or found, played in the conversation. */
import { formatSize, IconButton, VideoCard } from '@agent-vantle/ui';
import type { UiFile } from '@agent-vantle/ui/rows';
import { useEffect, useState } from 'react';
import { call, host } from '../bridge';
import { isWebAddress } from '../chat/conversation/project-paths';
import { attempt, saveCopy, saveFromWeb } from '../file-actions';
import { t } from '../i18n';

interface Video {
  address: string;
  poster: string;
  size: string;
}

const UNKNOWN: Video = { address: '', poster: '', size: '' };

function useVideo(folder: string, reference: string): { video: Video; failed: boolean } {
  const [video, setVideo] = useState(UNKNOWN);
  const [failed, setFailed] = useState(false);
  useEffect(() => {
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
  }, [folder, reference]);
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
  const { video, failed } = useVideo(directory, isRemote ? file.url : path);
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
