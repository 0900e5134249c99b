/**
 * Every word the views show. The English texts are the keys of the translation catalogs,
 * so each has to match its key character for character.
 */
import type { TodoStatus, WrittenFile } from '@agent-vantle/contract';
import { createContext, createElement, type ReactNode, useContext, useMemo } from 'react';

/**
 * These sentences take no values: `createUiStrings` hands each one to the translator alone, so a
 * `{name}` written here would never be filled and belongs in `templates` instead. The lookup goes
 * by sentence and not by key, so keys with equal text share one translation: `sendEdit`,
 * `sendTyped` and `sendFeedback` all ask for "Send". Where one of them needs another word in some
 * language, its English text has to differ too.
 */
const TEXTS = {
  // Thread and reasoning
  thinking: 'Thinking',
  thinkingNow: 'Thinking',
  working: 'Working',
  toLatest: 'Go to the latest message',
  newResults: 'New results',
  couldNotFinish: 'Could not finish.',
  comma: ', ',
  tryAgain: 'Try again',

  // The person's own message
  yourMessage: 'Your message',
  copyMessage: 'Copy message',
  copied: 'Copied',
  editMessage: 'Edit message',
  editYourMessage: 'Edit your message',
  sendEdit: 'Send',
  editNotSent: 'Your edit was not sent. Try again.',
  yourMessageActions: 'Your message actions',
  cancel: 'Cancel',
  showMore: 'Show more',
  showLess: 'Show less',

  // Image generation
  generatingImage: 'Generating image',
  almostThere: 'Almost there…',
  takingLonger: 'Taking longer than usual. Still working.',
  imageFailed: 'The image could not be generated.',
  imageReady: 'Image ready',
  pauseAnimation: 'Pause animation',
  playAnimation: 'Play animation',
  retry: 'Retry',

  // Approvals and questions
  needsApproval: 'Needs your approval',
  replacesFile: 'It replaces a file that is there already.',
  mayLast: 'This may not be possible to undo.',
  deny: 'Deny',
  allowAll: 'Allow all',
  allowAllMeans: 'Everything in this chat runs without asking. Risky commands, deleting, sending, publishing and paid steps above your limit still ask once.',
  allowOnce: 'Allow once',
  allow: 'Allow',
  allowAppMeans: 'In this chat, steps that only look something up in this app then run without asking.',
  activityNeedsYou: 'Needs your input',
  recommended: 'Recommended',
  submit: 'Submit',
  next: 'Next',
  back: 'Back',
  reviewAnswers: 'Check your answers',
  noAnswer: 'No answer',
  skipQuestion: 'Skip',
  orTypeAnswer: 'Or type your own answer',
  sendTyped: 'Send',
  confirmChoice: 'Confirm',
  youChose: 'You chose:',
  youAnswered: 'You answered:',

  // Activity
  activityWorking: 'Working on it',
  activityExplored: 'Explored',
  activityDone: 'Done',
  open: 'Open',
  failed: 'Failed',
  stepRead: 'read files',
  stepWrite: 'wrote a file',
  stepShell: 'ran a command',
  stepWeb: 'searched the web',
  stepDocCreate: 'created a document',
  stepDocEdit: 'edited a document',
  stepImages: 'generated images',
  stepImageSearch: 'searched for images',
  stepShare: 'shared a file',
  stepBrowser: 'used the browser',
  stepSkill: 'used a skill',
  stepHelper: 'asked a helper agent',

  // Answers
  messageActions: 'Message actions',
  copy: 'Copy',
  reply: 'Reply',
  readAloud: 'Read aloud',
  stopReading: 'Stop reading',
  noVoice: 'This computer has no voice to read with.',
  goodAnswer: 'Good answer',
  badAnswer: 'Bad answer',
  whatWasWrong: 'What was wrong? (optional)',
  sendFeedback: 'Send',
  feedbackThanks: 'Thanks for your feedback. It helps us improve Agent Vantle.',
  retryAnswer: 'Retry',
  previousVersion: 'Previous version',
  nextVersion: 'Next version',
  createWord: 'Create a Word document',
  createPdf: 'Create a PDF',
  createSheet: 'Create a spreadsheet',
  createDeck: 'Create a presentation',
  creatingFile: 'Creating the file',

  // Files and changes
  downloadLabel: 'Download',
  downloadAll: 'Download all',
  showAll: 'Show all',
  zipping: 'Making the ZIP',
  fileDocument: 'Document',
  fileSpreadsheet: 'Spreadsheet',
  filePresentation: 'Presentation',
  fileImage: 'Image',
  fileVideo: 'Video',
  fileArchive: 'Archive file',
  fileOther: 'File',
  added: 'Added',
  deleted: 'Deleted',
  modified: 'Modified',
  moved: 'Moved',
  willComeBack: 'Will come back',
  willBeDeleted: 'Will be deleted',
  willBeSetBack: 'Will be set back',
  noChanges: 'No changes yet.',

  // Composer
  messageLabel: 'Message Agent Vantle',
  attachments: 'Attachments',
  addMenu: 'Add files and more',
  addToMessage: 'Add to message',
  uploadFiles: 'Upload files',
  uploading: 'Uploading',
  savedToFiles: 'Saved to Files',
  stopReply: 'Stop the reply',
  send: 'Send message',
  sending: 'Sending message',
  unsupportedFile: 'This file type is not supported.',
  uploadFailed: 'Upload failed. Try again.',
  checkAttachments: 'Check your attachments.',
  textTooLong: 'This is too much text for one message. Save it as a file and attach it.',
  notSent: 'Your message was not sent. Your draft and attachments are still here.',
  notSentRetry: 'Your message was not sent. Try again; your draft is safe.',
  quoted: 'Quoted text',
  removeQuote: 'Remove the quote',

  // Sidebar
  chats: 'Chats',
  archivedChats: 'Archived chats',
  backToChats: 'Back to chats',
  newChat: 'New chat',
  searchChats: 'Search chats',
  loadingChats: 'Loading your chats',
  expandSidebar: 'Expand sidebar',
  collapseSidebar: 'Collapse sidebar',
  toggleSidebar: 'Toggle sidebar',
  closeChats: 'Close chats',
  newSession: 'New chat in this folder',
  untitled: 'Untitled',
  chatName: 'Chat name',
  replying: 'Replying',
  draft: 'Draft',
  chatActions: 'Chat actions',
  rename: 'Rename',
  pin: 'Pin',
  unpin: 'Unpin',
  archive: 'Archive',
  restore: 'Restore',
  delete: 'Delete',
  folderActions: 'Folder actions',
  disconnectFolder: 'Disconnect folder',
  folderColor: 'Colour',
  noFolderColor: 'No colour',
  folderColor_red: 'Red',
  folderColor_orange: 'Orange',
  folderColor_amber: 'Amber',
  folderColor_yellow: 'Yellow',
  folderColor_lime: 'Lime',
  folderColor_green: 'Green',
  folderColor_teal: 'Teal',
  folderColor_cyan: 'Cyan',
  folderColor_blue: 'Blue',
  folderColor_indigo: 'Indigo',
  folderColor_purple: 'Purple',
  folderColor_pink: 'Pink',

  // Model and account menus
  model: 'Model',
  chooseModel: 'Choose model',
  automatic: 'Automatic',
  account: 'Account',
  checkingAllowance: 'Checking your allowance',
  unreachable: 'Could not reach Agent Vantle.',
  monthlyAllowance: 'Monthly allowance',
  checking: 'Checking',
  topUp: 'Top up',
  topUpBalance: 'Top-up balance',
  topUpPaused: 'Paused: fix payment',
  topUpOrder: 'Monthly allowance is used first, then top-up.',
  theme: 'Theme',
  light: 'Light',
  dark: 'Dark',
  system: 'System',
  signOut: 'Sign out',
  dismiss: 'Dismiss',

  // Code, tables and pictures
  code: 'code',
  copyCode: 'Copy code',
  table: 'Table',
  imageViewer: 'Image viewer',
  close: 'Close',
  previousImage: 'Previous image',
  nextImage: 'Next image',
  zoomIn: 'Zoom in',
  zoomOut: 'Zoom out',
  actualSize: 'Actual size (100%)',
  fitToScreen: 'Fit to screen',
  copyImage: 'Copy image',
  imageCopied: 'Image copied',
  imageCopyFailed: 'The image could not be copied.',
  showInFolder: 'Show in folder',
  openInPanel: 'Open in side panel',
  loadingImage: 'Loading image…',
  imageLoadFailed: 'The image could not be loaded.',
  filmstrip: 'All pictures',

  // Side panel and settings
  skills: 'Skills',
  filePreview: 'File preview',
  resizePreview: 'Resize preview',
  previousFile: 'Previous file',
  nextFile: 'Next file',
  downloadFile: 'Download file',
  closePreview: 'Close preview',
  settings: 'Settings',
  skipToSettings: 'Skip to settings',
  backToChat: 'Back to chat',
  left: 'Left',

  // Translated with the record, shown by no view of the main window
  regenerate: 'Regenerate response',
  showReasoning: 'Show reasoning',
  activitySearching: 'Searching files',
  activityWeb: 'Reading the web',
  activitySubtask: 'Working on a subtask',
  activityImages: 'Generating images',
  activityRendering: 'Rendering',
  details: 'Details',
  attached: 'Attached',
  copyLink: 'Copy link',
  questionTitle: 'A question for you',
  typeAnswer: 'Type your own answer',
  submitAnswer: 'Send answer',
  plan: 'Plan',
  changes: 'Changes',
} as const;

/** Looks an English sentence up and fills its `{name}` placeholders. */
export type Translate = (sentence: string, values?: Record<string, string | number>) => string;

/** Placeholders without a value stay as written. */
export function fillPlaceholders(sentence: string, values: Record<string, string | number> = {}): string {
  // With `{ n: 2 }`, "{n} of {total}" becomes "2 of {total}". The own-property test keeps a
  // placeholder such as `{constructor}` from picking up something inherited. The replacement is a
  // function, so a `$&` in a file name goes in literally, and the single pass means that braces
  // inside a value are not filled in turn.
  return sentence.replace(/\{(\w+)\}/g, (placeholder, name) => (Object.hasOwn(values, name) ? String(values[name]) : placeholder));
}

/**
 * Sentences with values. Each call passes the whole English sentence with its placeholders,
 * because that is what gets looked up; building the value into the string first would make a
 * different key for every file name. Whole sentences also let a translation put the placeholders
 * in another order. The placeholder names must equal the keys of the values object, or they stay
 * visible in the text.
 */
const templates = (t: Translate) => ({
  preview: (name: string) => t('Preview {name}', { name }),
  download: (name: string) => t('Download {name}', { name }),
  attachedImage: (n: number) => t('Attached image {n}', { n }),
  viewImage: (name: string) => t('View {name}', { name }),
  // The limit is below one second: 0.4 gives "Thought for a moment", 1 gives "Thought for 1s".
  // Nothing is rounded here, so 2.5 would read "Thought for 2.5s"; whole seconds are up to the
  // caller.
  thoughtFor: (seconds: number) => (seconds < 1 ? t('Thought for a moment') : t('Thought for {n}s', { n: seconds })),
  // Exactly one has its own sentence, since the number alone can't change the noun; 0 takes the
  // plural and reads "0 steps".
  steps: (n: number) => (n === 1 ? t('1 step') : t('{n} steps', { n })),
  stepsFailed: (n: number) => t('{n} failed', { n }),
  activityReading: (name: string) => t('Reading {name}', { name }),
  activityWriting: (name: string) => t('Writing {name}', { name }),
  activityRunning: (name: string) => t('Running {name}', { name }),
  activityStopped: (what: string) => t('Stopped: {what}', { what }),
  attachedList: (names: string) => t('Attached: {names}', { names }),
  generatingImages: (n: number) => t('Generating {n} images', { n }),
  aboutSeconds: (n: number) => t('About {n} seconds', { n }),
  imagesFailed: (n: number) => t('{n} images could not be generated.', { n }),
  imagesReady: (n: number) => t('{n} images ready', { n }),
  remove: (name: string) => t('Remove {name}', { name }),
  // The number goes in as plain digits: in English, `TextLimit` with a limit of 300,000 shows "up
  // to 300000 characters".
  textLimit: (n: number) => t('This field holds up to {n} characters.', { n }),
  attachLimit: (n: number) => t('Attach up to {n} files per message.', { n }),
  actionsFor: (title: string) => t('Actions for {title}', { title }),
  // Takes a percentage and not a fraction: 40 reads "40% of monthly allowance left". The percent
  // sign is part of the sentence, so a language can place it differently.
  allowanceLeft: (percent: number) => t('{n}% of monthly allowance left', { n: percent }),
  percentLeft: (percent: number) => t('{n}% left', { n: percent }),
  // Expects a time that is already formatted; the activity card passes the result of `clock`.
  capturedAt: (time: string) => t('at {time}', { time }),
  stepOf: (n: number, total: number) => t('{n} of {total}', { n, total }),
  planProgress: (done: number, total: number) => t('{done} of {total} done', { done, total }),
  showAllLines: (n: number) => t('Show all ({n} lines)', { n }),
  blankLines: (n: number) => t('{n} blank lines', { n }),
  moreLines: (n: number) => (n === 1 ? t('1 more line') : t('{n} more lines', { n })),
  // `{ before: 12 }` gives "It replaces a file that has 12 lines.", and `{ before: 12, after: 15
  // }` names both counts. The test is for undefined and not for falsy, so a file that ends up with
  // 0 lines still gets the second sentence.
  replaces: ({ before, after }: NonNullable<WrittenFile['lines']>) =>
    after === undefined
      ? t('It replaces a file that has {n} lines.', { n: before })
      : t('It replaces a file. Lines now: {n}, afterwards: {m}.', { n: before, m: after }),
  answeredAlone: (answer: string) => t('Answered automatically: {answer}', { answer }),
  // Holds no words, so it skips the translator: 12 added and 3 deleted read "+12 -3" in every
  // language.
  lines: (added: number, deleted: number) => `+${added} -${deleted}`,
  moreFor: (name: string) => t('More for {name}', { name }),
  moreTiles: (n: number) => t('+ {n} more', { n }),
  playVideo: (name: string) => t('Play {name}', { name }),
  stepUsedApp: (name: string) => t('used {name}', { name }),
  // `list` has to be in the target language already, as it goes in unchanged. "read files" with 1
  // gives "read files, and 1 more step", with 2 "read files, and 2 more steps".
  stepMore: (list: string, n: number) => (n === 1 ? t('{list}, and 1 more step', { list }) : t('{list}, and {n} more steps', { list, n })),
  agentsWorking: (running: number, n: number) => t('{running} of {n} agents working', { running, n }),
  agentsCount: (n: number) => t('{n} agents', { n }),
});

export type UiStrings = { [K in keyof typeof TEXTS]: string } & ReturnType<typeof templates> & { todoStatus: Record<TodoStatus, string> };

/** The whole record in the language of `t`. */
export function createUiStrings(t: Translate): UiStrings {
  // All fixed sentences are translated here, once, while the functions from `templates` call `t`
  // each time they are used. A change of language therefore needs a new record; a `t` that changes
  // its language inside would leave the fixed texts in the old one. `Object.fromEntries` forgets
  // the key names, hence the cast below.
  const texts = Object.fromEntries(Object.entries(TEXTS).map(([key, sentence]) => [key, t(sentence)]));
  // Later spreads win, so a key used both in `TEXTS` and in `templates` would lose its fixed text;
  // the names have to stay distinct. A completed to-do asks for "Done", the same sentence as
  // `activityDone`, and the two share a translation.
  return {
    ...(texts as { [K in keyof typeof TEXTS]: string }),
    ...templates(t),
    todoStatus: { pending: t('To do'), in_progress: t('In progress'), completed: t('Done'), cancelled: t('Skipped') },
  };
}

/**
 * `fillPlaceholders` serves as a translator that returns the English sentence itself. This runs
 * while the module loads, so it has to stand below `TEXTS` and `templates`, which are constants
 * and can't be read before their own lines have run.
 */
export const EN_STRINGS: UiStrings = createUiStrings(fillPlaceholders);

/**
 * The default gives views outside any provider the English words, so that `useUiStrings` never has
 * to deal with an empty context.
 */
const StringsContext = createContext<UiStrings>(EN_STRINGS);

/** Gives everything inside it the given words; missing ones stay English. */
export function UiStringsProvider({ strings, children }: { strings: Partial<UiStrings>; children?: ReactNode }) {
  // The merge starts from English and not from an outer provider: in nested providers, a word the
  // inner one lacks turns English even if the outer one has it. Only an absent key falls back; one
  // that is present with the value undefined overwrites the English word. The memo compares
  // `strings` by identity, so pass a stable object, or every view that reads the words renders
  // again with each render of the provider.
  const value = useMemo(() => ({ ...EN_STRINGS, ...strings }), [strings]);
  // A `.ts` file can't hold JSX, hence `createElement`. The context object itself stands as the
  // provider element.
  return createElement(StringsContext, { value }, children);
}

/**
 * A new record reaches the views even through `memo`, because context changes pass by the
 * comparison of props. `Answer` and `ActivityCard` rely on that, as the words are not among their
 * props.
 */
export const useUiStrings = (): UiStrings => useContext(StringsContext);
