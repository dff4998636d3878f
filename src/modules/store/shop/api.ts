/** Calls of the store's pages: nobody is signed in, also where one of the staff looks at them. */
import type { Call } from "#schema/call.js";
import type { CallOptions } from "@/core/services/ServiceTransport";
import { visitor } from "@/core/visitors/visitor";

/** An answer may come wrapped in `data`. */
const unwrapped = <Answer>(answer: Answer): Answer => ((answer as { data?: Answer } | undefined)?.data ?? answer) as Answer;

export const ask = async <Request extends object, Answer>(method: Call<Request, Answer>, request: NoInfer<Request>, options?: CallOptions): Promise<Answer> =>
  unwrapped(await visitor.call(method, request, options));

interface Failure {
  message?: string;
  body?: { error?: string; message?: string };
  code?: string;
}

/** What the server says about a refusal, else what the failure itself says. */
export function failureText(failure: unknown, fallback = "Não foi possível concluir. Tente de novo."): string {
  const { body, message } = (failure ?? {}) as Failure;
  return body?.error || body?.message || message || fallback;
}
export const codeOf = (failure: unknown): string => String((failure as Failure | undefined)?.code ?? "");
