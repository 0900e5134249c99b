/** One sign-in while it waits for the person's browser. */
import { randomBytes, timingSafeEqual } from 'node:crypto';

export interface SignInFlow {
  /** Tells this sign-in's answer from any other. */
  readonly state: string;
  readonly redirectUrl: string;
  /** The authorization code that the browser brings back. */
  readonly code: Promise<string>;
  /** Its answer has arrived; another is refused. */
  used: boolean;
  /** The person has started another sign-in instead. */
  superseded: boolean;
  registrationRefused: boolean;
  verifier?: string;
  /** Who the answer must come from, and whether it has to say so. */
  issuer?: string;
  issuerRequired: boolean;
  /** Why it ended, once it did without a code. */
  failure?: Error;
  succeed(code: string): void;
  fail(error: Error): void;
}

export function createFlow(redirectUrl: string): SignInFlow {
  let succeed = (_code: string) => {};
  let fail = (_error: Error) => {};
  const code = new Promise<string>((resolve, reject) => {
    succeed = resolve;
    fail = reject;
  });
  // It may end before anybody waits for the code.
  code.catch(() => {});
  const flow: SignInFlow = {
    state: randomBytes(32).toString('base64url'),
    redirectUrl,
    code,
    used: false,
    superseded: false,
    registrationRefused: false,
    issuerRequired: false,
    succeed,
    fail(error) {
      flow.failure ??= error;
      fail(error);
    },
  };
  return flow;
}

/** Takes as long for a near miss as for any other text. */
export function safeEqual(a: string, b: string): boolean {
  const [first, second] = [Buffer.from(a), Buffer.from(b)];
  return first.length === second.length && timingSafeEqual(first, second);
}
