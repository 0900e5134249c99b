/** The design style that a chat works in, and the one picked for the next new chat. */
export const styles = {
  account: { designStyle: null as string | null },
  chat: { designStyle: null as string | null },
};
