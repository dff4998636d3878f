/** One method of a service as the client calls it: verb, path below /api, and the types of both sides. */
export interface Call<Request, Answer> {
  readonly verb: "GET" | "POST" | "PUT" | "DELETE";
  readonly path: string;
  /** Only for the compiler; no value stands here at run time. */
  readonly types?: { request: Request; answer: Answer };
}
