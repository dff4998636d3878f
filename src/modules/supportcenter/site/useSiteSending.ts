/** What the visitor writes, until the server has it. */
import { reactive, shallowReactive } from "vue";
import { SiteChatService as calls } from "#schema/supportcenter/visitor/site_calls.js";
import type { SiteChatMessageJson } from "#schema/supportcenter/visitor/site_pb.js";
import { getErrorMessage } from "@/core/services/errors";
import { OnceKey } from "@/core/services/once";
import { visitor as server } from "@/core/visitors/visitor";
import type { PendingAttachment } from "../shared/drafts";
import { insist } from "../shared/insist";

export interface Outgoing {
  id: number;
  content: string;
  attachments: PendingAttachment[];
  /**
   * Made once in send() and kept through retries, so that they count as the same message.
   */
  once: OnceKey;
  failure: string;
}

interface Visitor {
  /**
   * Asked anew for each request, because introduce() may change the secret.
   */
  own: () => { widgetKey: string; secret: string };
  /** Registers the visitor on the server before his first message. */
  introduce: () => Promise<unknown>;
  take: (stored: SiteChatMessageJson) => void;
}

export function useSiteSending({ own, introduce, take }: Visitor) {
  // Shallow: a change within an entry would go unnoticed, which is why replace() puts a new object
  // in its place.
  const outgoing = shallowReactive<Outgoing[]>([]);
  const draft = reactive({ text: "", attachments: [] as PendingAttachment[] });

  let numbers = 0;
  // The end of the queue; each message hangs itself on it and so waits for the one before.
  let sending: Promise<unknown> = Promise.resolve();
  function send() {
    const content = draft.text.trim();
    // Empties the draft and takes its files in one step, so the visitor can write on while these
    // are under way.
    const attachments = draft.attachments.splice(0);
    if (!content && !attachments.length) return;
    draft.text = "";
    outgoing.push({ id: ++numbers, content, attachments, once: new OnceKey(), failure: "" });
    deliver(outgoing.at(-1)!);
  }

  /** Sends messages in their order; a retry reuses the idempotency key. */
  function deliver(message: Outgoing) {
    replace(message, { failure: "" });
    sending = sending.then(async () => {
      try {
        // Checked when the message's turn comes, not when it is queued: of two written quickly,
        // the second finds the secret that the first has brought.
        if (!own().secret) await introduce();
        const files = message.attachments.map(({ name, format, data }) => ({
          name,
          contentType: format,
          base64Content: data,
        }));
        const answer = await insist(
          () =>
            server.call(
              calls.send,
              { ...own(), content: message.content, attachments: files },
              { once: message.once, timeout: 60_000 },
            ),
          () => undefined,
        );
        if (answer.message) take(answer.message);
        // Looked up by id only now, as the list may have changed during the request.
        const at = outgoing.findIndex(({ id }) => id === message.id);
        if (at >= 0) outgoing.splice(at, 1);
      } catch (error) {
        // Caught within the queue: the message stays in the list with its failure, and those
        // behind it still go out. A later deliver() puts it at the end of the queue.
        replace(message, { failure: getErrorMessage(error, "A mensagem não saiu.") });
      }
    });
  }
  function replace({ id }: Outgoing, changes: Partial<Outgoing>) {
    const at = outgoing.findIndex((one) => one.id === id);
    // A message no longer in the list is left out, not added again.
    if (at >= 0) outgoing[at] = { ...outgoing[at], ...changes };
  }

  return { outgoing, draft, send, deliver };
}
