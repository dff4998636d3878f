/** How a message reaches the server exactly once. */
import type { ErrorRecord } from "@/core/services/errors";
import { OnceKey } from "@/core/services/once";
import { type OutgoingMessage, type SentMessage, withoutSent } from "./drafts";
import { insist } from "./insist";

interface Posting<Stored> {
  send: (message: OutgoingMessage) => Promise<Stored | undefined>;
  /** Reads from the answer what an earlier try had stored. */
  read: (answer: never) => Stored | undefined;
  take: (stored: Stored | undefined, message: OutgoingMessage) => void;
  told: (note: string) => void;
}

/** After a failure `message` holds what has not gone. */
export async function post<Stored extends SentMessage>(
  message: OutgoingMessage,
  { send, read, take, told }: Posting<Stored>,
): Promise<void> {
  const attempt = async () => take(await insist(() => send(message), told), { ...message });
  try {
    await attempt();
  } catch (error) {
    const { code, body } = error as ErrorRecord;
    if (code !== "ALREADY_DONE") throw error;
    const { answer } = body as { answer?: unknown };
    const first = answer ? read(answer as never) : undefined;
    if (!first) {
      // The outcome is unknown: the user is asked to check, and what he sends then gets a new idempotency key.
      message.once = new OnceKey();
      throw error;
    }
    take(first, { ...message, content: first.content ?? "" });
    Object.assign(message, withoutSent(message, first));
    if (message.content || message.attachments.length) await attempt();
  }
}
