/** Calls of the store's pages: never one of the staff's, also where one of them looks at it. */
import type { Call } from "#schema/call.js";
import type { CallOptions } from "@/core/services/ServiceTransport";
import { ServiceTransport } from "@/core/services/ServiceTransport";
import { usePortalSession } from "@/modules/portal/shared/session";

/** A customer may have signed in, here or in the company's portal. */
const visitor = new ServiceTransport({
  getHeaders: (): Record<string, string> => {
    const { token } = usePortalSession();
    return token ? { token } : {};
  },
});

/** An answer may come wrapped in `data`. */
const unwrapped = <Answer>(answer: Answer): Answer =>
  ((answer as { data?: Answer } | undefined)?.data ?? answer) as Answer;

export const ask = async <Request extends object, Answer>(
  method: Call<Request, Answer>,
  request: NoInfer<Request>,
  options?: CallOptions,
): Promise<Answer> => unwrapped(await visitor.call(method, request, options));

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
