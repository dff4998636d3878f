/** One method of a service as the client calls it: verb, path below /api, and the types of both sides. */
export interface Call<Request, Answer> {
  readonly verb: "GET" | "POST" | "PUT" | "DELETE";
  readonly path: string;
  /** Names of the fields that an update can name in its mask, with blanks between them. */
  readonly fields?: string;
  /** Asks by POST, with the right to look: a preview, for instance. */
  readonly onlyReads?: true;
  /** Only for the compiler; no value stands here at run time. */
  readonly types?: { request: Request; answer: Answer };
}
