const unavailable = async (): Promise<never> => {
  throw new Error('Dialogs are not available in this desktop layer.');
};

export const dialog = {
  showMessageBox: unavailable,
  showOpenDialog: unavailable,
  showSaveDialog: unavailable,
  showErrorBox: (title: string, content: string) => console.error(`${title}\n${content}`),
};
