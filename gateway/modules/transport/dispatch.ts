/**
 * Documents on their way to an authority, each exactly once: what goes out is stored before it is sent, and from then on
 * it waits for its answer, is asked for, and takes no changes.
 */
import { Context } from "../../core/context.ts";
import { NoAnswer, type Counterpart, type Decision } from "../../core/counterparts.ts";
import { everyMinute } from "../../core/starting.ts";
import type { Store } from "../../core/store.ts";
import { quietly } from "../nfe/shared/emission.ts";

interface Steps<Document, Request, Answer extends object> {
  /** Names the list of those that wait. */
  name: string;
  counterpart: Counterpart<Request, Answer>;
  find: (context: Context, id: string) => Document;
  isPending: (document: Document) => boolean;
  /** Stores it as one that waits, with its number; refuses when something is missing. What was sent before comes back as it is. */
  start: (context: Context, id: string) => Document;
  /** The matter for good: the same document asks for the same one. */
  matterOf: (document: Document) => string;
  requestOf: (context: Context, document: Document) => Request;
  /** Takes the answer in. */
  settle: (context: Context, document: Document, decision: Decision<Answer>) => Document;
  /** Nothing went out: it may change again. Without this it goes on waiting. */
  reopen?: (context: Context, document: Document) => Document | undefined;
}

export function defineDispatch<Document, Request, Answer extends object>(steps: Steps<Document, Request, Answer>) {
  const waiting = `gateway.Transport.${steps.name}`;
  const running = new Map<string, Promise<Document>>();
  const forget = ({ store }: Context, id: string): void =>
    void (store.get(waiting, "", id) && store.remove(waiting, "", id));

  /** One at a time: who clicks twice, or comes from another page, gets the same answer. */
  function alone(context: Context, id: string, work: () => Promise<Document>): Promise<Document> {
    const key = `${context.orgId} ${id}`;
    const known = running.get(key);
    if (known) return known;
    const started = work().finally(() => running.delete(key));
    running.set(key, started);
    return started;
  }

  const settle = (context: Context, id: string, decision: Decision<Answer>): Document =>
    context.transaction(() => {
      forget(context, id);
      const document = steps.find(context, id);
      return steps.isPending(document) ? steps.settle(context, document, decision) : document;
    });

  const send = async (context: Context, id: string, document: Document): Promise<Document> =>
    settle(
      context,
      id,
      await steps.counterpart.ask(context, steps.matterOf(document), steps.requestOf(context, document)),
    );

  /** What was decided counts; only what never arrived is sent again, unchanged. */
  const pursue = async (context: Context, id: string, document: Document): Promise<Document> =>
    settle(
      context,
      id,
      await steps.counterpart.askOnce(context, steps.matterOf(document), () => steps.requestOf(context, document)),
    );

  function begin(context: Context, id: string): Document {
    return context.transaction(() => {
      const document = steps.start(context, id);
      if (steps.isPending(document)) context.store.put(waiting, "", { id, data: { orgId: context.orgId } });
      return document;
    });
  }

  async function issue(context: Context, id: string): Promise<Document> {
    const isFirstTry = !steps.isPending(steps.find(context, id));
    const document = begin(context, id);
    if (!steps.isPending(document)) return document;
    try {
      return await (isFirstTry ? send : pursue)(context, id, document);
    } catch (error) {
      if (!(error instanceof NoAnswer)) throw error;
      if (!isFirstTry || error.reason !== "down") return steps.find(context, id);
      return context.transaction(() => {
        const reopened = steps.reopen?.(context, steps.find(context, id));
        if (!reopened) return steps.find(context, id);
        forget(context, id);
        return reopened;
      });
    }
  }

  const followUp = (context: Context, id: string): Promise<Document> =>
    alone(context, id, async () => {
      const document = steps.find(context, id);
      return steps.isPending(document) ? pursue(context, id, document) : document;
    });

  async function settleAll(store: Store): Promise<void> {
    for (const { id, data } of store.list(waiting, ""))
      await quietly(() => followUp(new Context(store, { orgId: String(data.orgId) }), id));
  }
  everyMinute(settleAll);

  return {
    /** Sends it, and answers as it then stands: decided, or still waiting. */
    issue: (context: Context, id: string): Promise<Document> => alone(context, id, () => issue(context, id)),
    /** Asks how it stands; throws `NoAnswer`. */
    followUp,
    settleAll,
    /** The whole way in one step, for sample data alone. */
    issueAtOnce(context: Context, id: string, judge: (request: Request) => Decision<Answer>): Document {
      const document = begin(context, id);
      return steps.isPending(document)
        ? settle(
            context,
            id,
            context.transaction(() => judge(steps.requestOf(context, document))),
          )
        : document;
    },
  };
}
