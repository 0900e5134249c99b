/** A request that cannot be served: its status and one sentence for the caller. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    message: string,
    readonly type = 'refused',
  ) {
    super(message);
    this.name = 'Refusal';
  }
}

export const gone = (what: string) => new Refusal(404, `This ${what} does not exist.`, 'not_found');
