/** What somebody has given cannot be worked with: for work done aside, which knows nothing of the gateway's refusals. */
export class Unfit extends Error {
  readonly field?: string;

  constructor(message: string, field?: string) {
    super(message);
    this.field = field;
  }
}
