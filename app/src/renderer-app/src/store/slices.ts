/** The window's one record, put together from what each module keeps. */
import { hints } from './hints';
import { pageNotes } from './page-notes';
import { programs } from './programs';
import { proposals } from './proposals';
import { chatLists } from './refreshes';
import { retries } from './retries';
import { spokenCalls } from './spoken-call';
import { chatScreen } from './state';
import { styles } from './styles';
import { takeBacks } from './take-back';
import { undoNotes } from './undone';

/** A new module's fields join the record here. */
const SLICES = [chatScreen, chatLists, hints, pageNotes, programs, proposals, retries, spokenCalls, styles, takeBacks, undoNotes] as const;

/** `window` lasts as long as the page, `account` starts afresh with each account, `chat` exists once for each chat and goes with it. */
interface Slice {
  window?: object;
  account?: object;
  chat?: object;
}

type Joined<T> = (T extends unknown ? (part: T) => void : never) extends (whole: infer W) => void ? W : never;
type Fields<K extends keyof Slice> = Joined<Extract<(typeof SLICES)[number], Record<K, object>>[K]>;

export interface ChatState extends Readonly<Fields<'chat'>> {}

export interface State extends Readonly<Fields<'window'>>, Readonly<Fields<'account'>> {
  /** Only chats that something is known of; read one through `chatOf`. */
  readonly chats: Readonly<Record<string, ChatState>>;
}

const fieldsOf = <K extends keyof Slice>(kind: K) => Object.assign({}, ...SLICES.map((slice: Slice) => slice[kind])) as Fields<K>;

const NEW_CHAT: ChatState = fieldsOf('chat');
export const NEW_ACCOUNT = { ...fieldsOf('account'), chats: {} };
export const INITIAL_STATE: State = { ...fieldsOf('window'), ...NEW_ACCOUNT };

/** A chat's record; for one that nothing is known of, and for none, that of a new chat. */
export const chatOf = ({ chats }: Pick<State, 'chats'>, chatId: string | null | undefined): ChatState =>
  chatId && Object.hasOwn(chats, chatId) ? chats[chatId]! : NEW_CHAT;

/** Whether the person is to see the agent at work; an answer that is only being looked at is there. */
export const isWorking = ({ busy, checking }: Pick<ChatState, 'busy' | 'checking'>): boolean => busy && !checking;
