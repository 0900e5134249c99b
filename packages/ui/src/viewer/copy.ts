/*
 * Maps the interface's shared strings onto the labels the image viewer expects. Nothing is
 * computed here: `view` and `position` are handed over as functions, which the viewer's side calls
 * with a name or with a number and a total.
 */
import type { UiStrings } from '../strings';
import type { ViewerCopy } from './context';

export const viewerCopy = (strings: UiStrings): ViewerCopy => ({
  dialog: strings.imageViewer,
  close: strings.close,
  previous: strings.previousImage,
  next: strings.nextImage,
  zoomIn: strings.zoomIn,
  zoomOut: strings.zoomOut,
  actualSize: strings.actualSize,
  fit: strings.fitToScreen,
  download: strings.downloadLabel,
  copyImage: strings.copyImage,
  copied: strings.imageCopied,
  copyFailed: strings.imageCopyFailed,
  showInFolder: strings.showInFolder,
  openInPanel: strings.openInPanel,
  loading: strings.loadingImage,
  failed: strings.imageLoadFailed,
  view: strings.viewImage,
  position: strings.stepOf,
  downloadAll: strings.downloadAll,
  filmstrip: strings.filmstrip,
});
