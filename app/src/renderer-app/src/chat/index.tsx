import type { RefObject } from 'react';

/** The working screen. */
export function ChatLayout(_props: { search: RefObject<HTMLInputElement | null> }) {
  return <main />;
}
