import { getErrorMessage } from "@/core/services/errors";

/** What failed in the server's words, else in its own, else in ours. */
export async function worded<T>(text: string, work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    const body = (error as { response?: { data?: { message?: unknown } } }).response?.data;
    const message = typeof body?.message === "string" && body.message ? body.message : getErrorMessage(error, text);
    // The rest of the record stays, so that a screen still knows a lost answer from a refusal.
    throw Object.assign(new Error(message), error, { message });
  }
}
