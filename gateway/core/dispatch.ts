/**
 * Documents on their way to an authority, each exactly once: what goes out is stored before it is sent, and from then on
 * it waits for its answer, is asked for, and takes no changes. `defineDispatch` issues them; `defineSteps` does what comes
 * afterwards, such as a cancellation, one step at a time.
 */
import { Context } from "./context.ts";
import { NoAnswer, type Counterpart, type Decision, type Objection } from "./counterparts.ts";
import { invalid, Refusal } from "./errors.ts";
import type { JsonObject } from "./protoJson.ts";
import { everyMinute } from "./starting.ts";
import type { Store } from "./store.ts";

/** For work that nobody waits for: what gets no answer, or is refused, is tried at the next turn. */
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
  /** Names the list of those that wait, one for the whole installation. */
  name: string;
  counterpart: (document: Document) => Counterpart<Request, Answer>;
  find: (context: Context, id: string) => Document;
  isPending: (document: Document) => boolean;
  /**
   * Stores it as one that waits, with its number; what was sent before comes back as it is. When something is missing, a
   * refusal is thrown, or answered where what was stored beside it shall stay.
   */
  start: (context: Context, id: string) => Document | Refusal;
  /** The idempotency key at the authority: the same document always has the same one, and is decided once. */
  idempotencyKeyOf: (document: Document) => string;
  requestOf: (context: Context, document: Document) => Request;
  /** Takes the answer in. */
  settle: (context: Context, document: Document, decision: Decision<Answer>) => Document;
  /**
   * How it goes on when the first sending gets no answer: open again, where the authority has surely not seen it, or
   * with another key, and then it is sent at once. Without this it waits.
   */
  withoutAnswer?: (context: Context, document: Document, isUnseen: boolean) => Document;
  /**
   * The document as the authority has taken it, which `settle` keeps beside the record: one that the disk has lost comes
   * back when somebody asks how the document stands.
   */
  proof?: {
    isLost: (context: Context, document: Document) => boolean;
    keep: (context: Context, document: Document, answer: Answer) => void;
  };
  /** The document counts already, and is sent by itself while nobody waits for it. */
  isOffline?: (document: Document) => boolean;
  /** Tells that the document was decided when nobody waited for it any more. */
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
      // The document went on with another key, which has its own answer.
      if (isPending(document) && idempotencyKeyOf(document) !== key) return document;
      context.store.remove(waiting, "", id);
      return isPending(document) ? steps.settle(context, document, decision) : document;
    });

  async function send(context: Context, id: string, document: Document): Promise<Document> {
    const key = idempotencyKeyOf(document);
    const request = steps.requestOf(context, document);
    return settle(context, id, key, await steps.counterpart(document).ask(context, key, request));
  }

  /** What was decided counts; only what never arrived is sent again, unchanged. */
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
      // Whoever is sending it right now hears the answer himself.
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
    /** Sends it, and answers as it then stands: decided, or still waiting. */
    issue: (context: Context, id: string): Promise<Document> =>
      flights
        .alone(flightOf(context, id), () => issue(context, id))
        .catch((error: unknown) => {
          // Somebody was asking for it already, and got no answer.
          if (!(error instanceof NoAnswer)) throw error;
          return steps.find(context, id);
        }),
    /** Asks how it stands; throws `NoAnswer`. */
    followUp,
    /** Takes in what was decided where somebody else brings it, such as the file of an authorised document. */
    takeDecision: (context: Context, id: string, decision: Decision<Answer>): Document =>
      settle(context, id, idempotencyKeyOf(steps.find(context, id)), decision),
    settleAll,
    /** The whole way in one step, for sample data alone. */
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
  /** Names the list of steps under way, one for the whole installation. */
  name: string;
  counterpart: Counterpart<Request, Answer>;
  find: (context: Context, id: string) => Document;
  /** The idempotency key at the authority: the same step always has the same one, and is decided once. */
  idempotencyKeyOf: (document: Document, step: Step) => string;
  /** What is asked. Refuses a step that the document, as it stands now, does not allow. */
  start: (context: Context, document: Document, step: Step) => Request;
  /** Takes in that the step is done. */
  settle: (context: Context, document: Document, step: Step, answer: Answer) => Document;
  /** Why nothing else can happen to the document while this step is under way. */
  busy: (document: Document, step: Step) => string;
  /** What is told when no answer came. */
  silent: string;
  /** How a refusal of the authority is told. */
  refusal?: (objection: Objection) => string;
  /**
   * The refusal may tell that the document ended already, by another system: takes that in, and answers with the document
   * where it is what was asked for.
   */
  endedElsewhere?: (context: Context, document: Document, step: Step, objection: Objection) => Document | undefined;
}

/**
 * Steps of a document that the authority has. The step is marked on the document before it is asked for, in the same
 * transaction that tests whether it is allowed, and keeps every other one out until it is decided.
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

  /** Marks the step on the document. One whose answer was lost goes on as it was first asked for. */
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

  /** The request never arrived: the step is asked for anew, if it is still allowed. */
  function again(context: Context, id: string, step: Step): Request {
    try {
      return context.transaction(() => steps.start(context, steps.find(context, id), step));
    } catch (error) {
      context.store.remove(marks, "", id);
      throw error;
    }
  }

  /** Does here what comes of the step, without asking for it: for a trial that is taken back. */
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
      // Nothing went out.
      if (isFirst && error.reason === "down") context.store.remove(marks, "", id);
      throw invalid(steps.silent);
    }
  }

  const flightOf = (context: Context, id: string, step: Step) =>
    `${context.orgId} ${id} ${idempotencyKeyOf(steps.find(context, id), step)}`;

  /** What the authority did counts, though nobody asks for it again; what it never saw is over. */
  async function settleAll(store: Store): Promise<void> {
    for (const { id, data } of store.list(marks, "")) {
      const context = new Context(store, { orgId: String(data.orgId) });
      await quietly(async () => {
        const step = data.step as unknown as Step;
        if (flights.isBusy(flightOf(context, id, step))) return;
        const decision = await counterpart.find(context, idempotencyKeyOf(steps.find(context, id), step));
        // Meanwhile somebody may have asked again.
        if (flights.isBusy(flightOf(context, id, step))) return;
        if (decision?.answer) settle(context, id, step, decision.answer);
        else store.remove(marks, "", id);
      });
    }
  }
  everyMinute(settleAll);

  return {
    /** Asks for the step; answers with the document after it, or refuses. */
    take: (context: Context, id: string, step: Step): Promise<Document> =>
      flights.alone(flightOf(context, id, step), () => take(context, id, step)),
    rehearse,
    underWay,
    demandNone,
    settleAll,
  };
}
