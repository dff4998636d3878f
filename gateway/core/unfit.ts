/** Unusable input, as thrown by worker threads, which do not know the gateway's refusals. */
export class Unfit extends Error {
  readonly field?: string;

  constructor(message: string, field?: string) {
    super(message);
    this.field = field;
  }
}
