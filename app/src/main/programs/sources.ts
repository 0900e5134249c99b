/** What the application downloads, and how each file is known to be the right one. */

/** A file whose content never changes has its digest here; of one that does, the release's own list of checksums is asked. */
export type Source = { url: string } & ({ sha256: string } | { checksums: string });

export const NODE_VERSION = '22.23.3';
export const UV_VERSION = '0.13.0';

const CODE = 'https://github.com';

const NODE_DIGESTS: Record<string, string> = {
  'win-x64': '2b0ff57b049cda1bbcea2240eec20467018713c1efe1f7360c2681859b90ed71',
  'win-arm64': '33dad22e4cef5ee8f9fbb1b0d037fdacd0e56d12a4580f0d63f68b894deab535',
  'darwin-arm64': '23b25245dcfb9af7262f8ff142e9e2e0af025368117329e7a7458a51e5922f53',
  'darwin-x64': '8a677b0219178efd6eb0e475457c4afb452b521a92f6e67845a73bd85727f2a8',
  'linux-x64': '1084aa36196bba4c3a5e69a1ee388a6e4ff729dad09445fbcd434b28fe3c24af',
  'linux-arm64': '5ced2d48d1d7198739b7f86804de0171aefb6823b684b12341d3321afc3cb0b2',
};

/** `target`: system and processor as the file names have them. */
export const nodeSource = (target: string, ext: string): Source => ({
  url: `https://nodejs.org/dist/v${NODE_VERSION}/node-v${NODE_VERSION}-${target}${ext}`,
  sha256: NODE_DIGESTS[target] ?? '',
});

const UV_DIGESTS: Record<string, string> = {
  'aarch64-apple-darwin': 'a9c1b29002cf3c83f07fa9cd8a887a3be0107d90e23189721221e7257db8e3d6',
  'x86_64-apple-darwin': '5f44dcbde809b632f47c36fadb241cb4d6f9af71d0c8f172b5d2026d3dde742c',
  'x86_64-unknown-linux-gnu': '1468ebd5a5541121837c5a2817b9972ba6090fa6caa3d142620850a47fb75154',
  'aarch64-unknown-linux-gnu': '3ccfb6af6e242433eb552f7d9676abd5412c6595c497e990d9c8cb7b5bd4d2c3',
};

export const uvSource = (target: string): Source => ({
  url: `${CODE}/astral-sh/uv/releases/download/${UV_VERSION}/uv-${target}.tar.gz`,
  sha256: UV_DIGESTS[target] ?? '',
});

export const WINDOWS_PYTHON: Source = {
  url: 'https://www.python.org/ftp/python/3.11.9/python-3.11.9-embed-amd64.zip',
  sha256: '009d6bf7e3b2ddca3d784fa09f90fe54336d5b60f0e0f305c37f400bf83cfd3b',
};

/** One fixed state of the bootstrap script: the published one changes without notice. */
export const GET_PIP: Source = {
  url: `${CODE}/pypa/get-pip/raw/dbf0c85f76fb6e1ab42aa672ffca6f0a675d9ee4/public/get-pip.py`,
  sha256: 'dfe9fd5c28dc98b5ac17979a953ea550cec37ae1b47a5116007395bfacff2ab9',
};

const MAC_FFMPEG = 'https://ffmpeg.martin-riedl.de/download/macos';

export const MAC_FFMPEG_SOURCES: Record<'arm64' | 'amd64', Record<'ffmpeg' | 'ffprobe', Source>> = {
  arm64: {
    ffmpeg: { url: `${MAC_FFMPEG}/arm64/1789931890_9.0.2/ffmpeg.zip`, sha256: 'c8ed4c4e6978a03c485edbfe4e0a5dc2380f8a30bba5150531b31b094492d924' },
    ffprobe: { url: `${MAC_FFMPEG}/arm64/1789931890_9.0.2/ffprobe.zip`, sha256: 'fcbe839537485eaee7a7a8bc5cbc0f90d53617e80943e8a5b2e31cb851197ea6' },
  },
  amd64: {
    ffmpeg: { url: `${MAC_FFMPEG}/amd64/1789931006_9.0.2/ffmpeg.zip`, sha256: '7c6b4125b191cbf773832dc51f424cf2b6bb7da43007d1e066f95909e47cacd4' },
    ffprobe: { url: `${MAC_FFMPEG}/amd64/1789931006_9.0.2/ffprobe.zip`, sha256: '2322438ed2f6319a691291b247d09c69dcaa3a982460d1f269a7e1af335cfdfd' },
  },
};

export interface ToolSource {
  key: 'ffmpeg' | 'whisper' | 'ytdlp' | 'model';
  label: string;
  source: Source;
  /** Folder in the tools folder. */
  dir: string;
  /** The file whose presence means that the tool is installed. */
  probe: string;
  /** The download is the file itself. */
  raw?: true;
}

/** The downloads for Windows, in the order of fetching. */
export const SOURCES: readonly ToolSource[] = [
  {
    key: 'ffmpeg',
    label: 'ffmpeg',
    source: {
      url: `${CODE}/BtbN/FFmpeg-Builds/releases/download/latest/ffmpeg-master-latest-win64-gpl.zip`,
      checksums: `${CODE}/BtbN/FFmpeg-Builds/releases/download/latest/checksums.sha256`,
    },
    dir: 'ffmpeg',
    probe: 'ffmpeg/bin/ffmpeg.exe',
  },
  {
    key: 'whisper',
    label: 'Whisper',
    source: {
      url: `${CODE}/ggml-org/whisper.cpp/releases/download/b4938/whisper-bin-x64.zip`,
      sha256: 'c2a4b60edb11f7e11a9191ffb50929535527d4d91c9903dbe3e554583bbbc63d',
    },
    dir: 'whisper',
    probe: 'whisper/whisper-cli.exe',
  },
  {
    key: 'ytdlp',
    label: 'yt-dlp',
    source: {
      url: `${CODE}/yt-dlp/yt-dlp/releases/latest/download/yt-dlp.exe`,
      checksums: `${CODE}/yt-dlp/yt-dlp/releases/latest/download/SHA2-256SUMS`,
    },
    dir: 'yt-dlp',
    probe: 'yt-dlp/yt-dlp.exe',
    raw: true,
  },
  {
    key: 'model',
    label: 'Whisper model',
    source: {
      url: 'https://huggingface.co/ggerganov/whisper.cpp/resolve/main/ggml-base.bin',
      sha256: '60ed5bc3dd14eea856493d334349b405782ddcaf0028d4b5df4088345fba2efe',
    },
    dir: 'whisper',
    probe: 'whisper/ggml-base.bin',
    raw: true,
  },
];
