/**
 * Sends documents to an authority, each exactly once: a document is stored before it is sent, and then takes no changes
 * until its answer is known. `defineDispatch` issues them; `defineSteps` does what comes afterwards, such as a cancellation,
 * one step at a time.
 */
import { Context } from "./context.ts";
import { NoAnswer, type Counterpart, type Decision, type Objection } from "./counterparts.ts";
import { invalid, Refusal } from "./errors.ts";
import type { JsonObject } from "./protoJson.ts";
import { everyMinute } from "./starting.ts";
import type { Store } from "./store.ts";

/** Runs background work: a refusal or a missing answer is ignored, since it is tried again at the next turn. */
export async function quietly(work: () => Promise<unknown>): Promise<void> {
  try {
    await work();
  } catch (error) {
    if (!(error instanceof NoAnswer) && !(error instanceof Refusal)) console.error(error);
  }
}

/** Single flight: a piece of work runs once at a time, and who clicks twice, or asks from another page, gets the same answer. */
function makeSingleFlight<Result>() {
  const running = new Map<string, Promise<Result>>();
  return {
    isBusy: (key: string): boolean => running.has(key),
    alone(key: string, work: () => Promise<Result>): Promise<Result> {
      const known = running.get(key);
      if (known) return known;
      const started = work().finally(() => running.delete(key));
      running.set(key, started);
      return started;
    },
  };
}

// --- Issuing

export interface Dispatch<Document, Request, Answer extends object> {
  /** Name of the collection of waiting documents, one for the whole installation. */
  name: string;
  counterpart: (document: Document) => Counterpart<Request, Answer>;
  find: (context: Context, id: string) => Document;
  isPending: (document: Document) => boolean;
  /**
   * Stores the document as waiting, with its number; one that was sent before comes back unchanged. If something is missing,
   * it throws a refusal, or answers it where what was stored beside it shall stay.
   */
  start: (context: Context, id: string) => Document | Refusal;
  /** The idempotency key at the authority: the same document always has the same one, and is decided once. */
  idempotencyKeyOf: (document: Document) => string;
  requestOf: (context: Context, document: Document) => Request;
  /** Stores the authority's decision in the document. */
  settle: (context: Context, document: Document, decision: Decision<Answer>) => Document;
  /**
   * What becomes of the document when the first sending gets no answer: it is opened again, if the authority has surely not
   * seen it, or gets another idempotency key and is sent again at once. Missing: it waits.
   */
  withoutAnswer?: (context: Context, document: Document, isUnseen: boolean) => Document;
  /**
   * The document as the authority has accepted it, which `settle` keeps as a file. If the file is lost, it is restored when
   * somebody asks for the document's state.
   */
  proof?: {
    isLost: (context: Context, document: Document) => boolean;
    keep: (context: Context, document: Document, answer: Answer) => void;
  };
  /** Whether the document was issued offline: it is valid already, and is sent in the background. */
  isOffline?: (document: Document) => boolean;
  /** Notifies the sender that the document was decided after he had stopped waiting. */
  tellLate?: (context: Context, document: Document, senderId: string) => void;
}

export function defineDispatch<Document extends object, Request, Answer extends object>(
  steps: Dispatch<Document, Request, Answer>,
) {
  const { name: waiting, isPending, idempotencyKeyOf } = steps;
  const flights = makeSingleFlight<Document>();
  const flightOf = ({ orgId }: Context, id: string) => `${orgId} ${id}`;

  const settle = (context: Context, id: string, key: string, decision: Decision<Answer>): Document =>
    context.transaction(() => {
      const document = steps.find(context, id);
      // This decision belongs to an earlier idempotency key; the document has got another one.
      if (isPending(document) && idempotencyKeyOf(document) !== key) return document;
      context.store.remove(waiting, "", id);
      return isPending(document) ? steps.settle(context, document, decision) : document;
    });

  async function send(context: Context, id: string, document: Document): Promise<Document> {
    const key = idempotencyKeyOf(document);
    const request = steps.requestOf(context, document);
    return settle(context, id, key, await steps.counterpart(document).ask(context, key, request));
  }

  /** Asks for the decision; only a document that never arrived is sent again, unchanged. */
  async function pursue(context: Context, id: string, document: Document): Promise<Document> {
    const key = idempotencyKeyOf(document);
    const request = () => steps.requestOf(context, document);
    return settle(context, id, key, await steps.counterpart(document).askOnce(context, key, request));
  }

  function begin(context: Context, id: string): Document {
    const begun = context.transaction(() => {
      const document = steps.start(context, id);
      if (!(document instanceof Refusal) && isPending(document) && !context.store.get(waiting, "", id)) {
        const data = { orgId: context.orgId, userId: context.caller.user?.id ?? "" };
        context.store.put(waiting, "", { id, data });
      }
      return document;
    });
    if (begun instanceof Refusal) throw begun;
    return begun;
  }

  const goOn = (context: Context, id: string, isUnseen: boolean): Document =>
    context.transaction(() => {
      const document = steps.find(context, id);
      const next = steps.withoutAnswer?.(context, document, isUnseen) ?? document;
      if (!isPending(next)) context.store.remove(waiting, "", id);
      return next;
    });

  async function orWaiting(context: Context, id: string, work: () => Promise<Document>): Promise<Document> {
    try {
      return await work();
    } catch (error) {
      if (!(error instanceof NoAnswer)) throw error;
      return steps.find(context, id);
    }
  }

  async function issue(context: Context, id: string): Promise<Document> {
    const isFirstTry = !isPending(steps.find(context, id));
    const document = begin(context, id);
    const isLeftAlone = (one: Document) => !isPending(one) || Boolean(steps.isOffline?.(one));
    if (!isFirstTry)
      return isLeftAlone(document) ? document : orWaiting(context, id, () => pursue(context, id, document));
    if (!isPending(document)) return document;
    try {
      return await send(context, id, document);
    } catch (error) {
      if (!(error instanceof NoAnswer)) throw error;
      const next = goOn(context, id, error.reason === "down");
      const isSettled = isLeftAlone(next) || idempotencyKeyOf(next) === idempotencyKeyOf(document);
      return isSettled ? next : orWaiting(context, id, () => send(context, id, next));
    }
  }

  const followUp = (context: Context, id: string): Promise<Document> =>
    flights.alone(flightOf(context, id), async () => {
      const document = steps.find(context, id);
      if (isPending(document)) return pursue(context, id, document);
      if (steps.proof?.isLost(context, document)) {
        const decision = await steps.counterpart(document).find(context, idempotencyKeyOf(document));
        if (decision?.answer) steps.proof.keep(context, document, decision.answer);
      }
      return document;
    });

  async function settleAll(store: Store): Promise<void> {
    for (const { id, data } of store.list(waiting, "")) {
      const context = new Context(store, { orgId: String(data.orgId) });
      // Skip documents that are being sent right now: their sender gets the answer.
      if (flights.isBusy(flightOf(context, id))) continue;
      await quietly(async () => {
        const document = await followUp(context, id);
        if (isPending(document)) return;
        store.remove(waiting, "", id);
        steps.tellLate?.(context, document, String(data.userId ?? ""));
      });
    }
  }
  everyMinute(settleAll);

  return {
    /** Sends the document, and answers it as it then stands: decided, or still waiting. */
    issue: (context: Context, id: string): Promise<Document> =>
      flights
        .alone(flightOf(context, id), () => issue(context, id))
        .catch((error: unknown) => {
          // Another caller was asking for the same document, and got no answer.
          if (!(error instanceof NoAnswer)) throw error;
          return steps.find(context, id);
        }),
    /** Asks the authority for its decision; throws `NoAnswer`. */
    followUp,
    /** Stores a decision that came another way, such as with the file of an authorised document. */
    takeDecision: (context: Context, id: string, decision: Decision<Answer>): Document =>
      settle(context, id, idempotencyKeyOf(steps.find(context, id)), decision),
    settleAll,
    /** Issues a document in one step, for sample data only. */
    issueAtOnce(context: Context, id: string, judge: (request: Request) => Decision<Answer>): Document {
      const document = begin(context, id);
      if (!isPending(document)) return document;
      const decision = context.transaction(() => judge(steps.requestOf(context, document)));
      if (decision.answer) steps.counterpart(document).amend(context, idempotencyKeyOf(document), decision.answer);
      return settle(context, id, idempotencyKeyOf(document), decision);
    },
  };
}

// --- What comes afterwards

export interface Steps<Document, Step, Request, Answer extends object> {
  /** Name of the collection of steps under way, one for the whole installation. */
  name: string;
  counterpart: Counterpart<Request, Answer>;
  find: (context: Context, id: string) => Document;
  /** The idempotency key at the authority: the same step always has the same one, and is decided once. */
  idempotencyKeyOf: (document: Document, step: Step) => string;
  /** Makes the request. Refuses a step that the document, as it stands now, does not allow. */
  start: (context: Context, document: Document, step: Step) => Request;
  /** Stores in the document that the step is done. */
  settle: (context: Context, document: Document, step: Step, answer: Answer) => Document;
  /** The refusal of any other step while this one is under way. */
  busy: (document: Document, step: Step) => string;
  /** Message when no answer came. */
  silent: string;
  /** The message for a refusal by the authority. */
  refusal?: (objection: Objection) => string;
  /**
   * Handles a refusal that says that another system has ended the document already: stores that, and answers the document if
   * that is what was asked for.
   */
  endedElsewhere?: (context: Context, document: Document, step: Step, objection: Objection) => Document | undefined;
}

/**
 * Steps of an issued document, such as its cancellation. The step is marked on the document before it is sent, in the same
 * transaction that checks whether it is allowed; the mark locks out all other steps until it is decided.
 */
export function defineSteps<Document extends object, Step extends object, Request, Answer extends object>(
  steps: Steps<Document, Step, Request, Answer>,
) {
  const {
    name: marks,
    counterpart,
    idempotencyKeyOf,
    refusal = ({ code, text }) => `Rejeicao ${code}: ${text}`,
  } = steps;
  const flights = makeSingleFlight<Document>();

  const underWay = ({ store }: Context, id = ""): Step | undefined =>
    id ? (store.get(marks, "", id)?.data.step as unknown as Step | undefined) : undefined;

  /** Refuses while a step is under way. */
  function demandNone(context: Context, id: string): void {
    const step = underWay(context, id);
    if (step) throw invalid(steps.busy(steps.find(context, id), step));
  }

  /** Marks the step on the document. If an earlier answer was lost, the first request is continued. */
  const begin = (context: Context, id: string, wanted: Step) =>
    context.transaction(() => {
      const document = steps.find(context, id);
      const marked = underWay(context, id);
      if (marked) {
        if (idempotencyKeyOf(document, marked) !== idempotencyKeyOf(document, wanted)) demandNone(context, id);
        return { step: marked, key: idempotencyKeyOf(document, marked) };
      }
      const request = steps.start(context, document, wanted);
      context.store.put(marks, "", { id, data: { orgId: context.orgId, step: wanted as JsonObject } });
      return { step: wanted, key: idempotencyKeyOf(document, wanted), request };
    });

  /** The request never arrived: make it again, if the step is still allowed. */
  function again(context: Context, id: string, step: Step): Request {
    try {
      return context.transaction(() => steps.start(context, steps.find(context, id), step));
    } catch (error) {
      context.store.remove(marks, "", id);
      throw error;
    }
  }

  /** Applies the step's result without asking the authority, for a dry run. */
  function rehearse(context: Context, id: string, step: Step, answer: Answer): void {
    if (!underWay(context, id)) steps.start(context, steps.find(context, id), step);
    steps.settle(context, steps.find(context, id), step, answer);
  }

  const settle = (context: Context, id: string, step: Step, answer: Answer): Document =>
    context.transaction(() => {
      context.store.remove(marks, "", id);
      return steps.settle(context, steps.find(context, id), step, answer);
    });

  async function take(context: Context, id: string, wanted: Step): Promise<Document> {
    const { step, key, request } = begin(context, id, wanted);
    const isFirst = request !== undefined;
    try {
      const { answer, refused } = await counterpart.askOnce(context, key, () => request ?? again(context, id, step), {
        isFirst,
      });
      if (!refused) return settle(context, id, step, answer);
      const ended = context.transaction(() => {
        context.store.remove(marks, "", id);
        return steps.endedElsewhere?.(context, steps.find(context, id), step, refused);
      });
      if (ended) return ended;
      throw new Refusal(400, "REJECTED", refusal(refused));
    } catch (error) {
      if (!(error instanceof NoAnswer)) throw error;
      // The request was not sent: remove the mark.
      if (isFirst && error.reason === "down") context.store.remove(marks, "", id);
      throw invalid(steps.silent);
    }
  }

  const flightOf = (context: Context, id: string, step: Step) =>
    `${context.orgId} ${id} ${idempotencyKeyOf(steps.find(context, id), step)}`;

  /** Completes steps whose answer was lost; those that the authority never received are dropped. */
  async function settleAll(store: Store): Promise<void> {
    for (const { id, data } of store.list(marks, "")) {
      const context = new Context(store, { orgId: String(data.orgId) });
      await quietly(async () => {
        const step = data.step as unknown as Step;
        if (flights.isBusy(flightOf(context, id, step))) return;
        const decision = await counterpart.find(context, idempotencyKeyOf(steps.find(context, id), step));
        // Somebody may have asked again in the meantime.
        if (flights.isBusy(flightOf(context, id, step))) return;
        if (decision?.answer) settle(context, id, step, decision.answer);
        else store.remove(marks, "", id);
      });
    }
  }
  everyMinute(settleAll);

  return {
    /** Takes the step; answers the document after it, or refuses. */
    take: (context: Context, id: string, step: Step): Promise<Document> =>
      flights.alone(flightOf(context, id, step), () => take(context, id, step)),
    rehearse,
    underWay,
    demandNone,
    settleAll,
  };
}
