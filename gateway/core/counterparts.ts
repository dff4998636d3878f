/**
 * Plays those with whom the company's server talks: fiscal authority, bank, card terminal, carriers. Each can be in
 * order, slow, silent, refusing or down; the page /servicos-externos and tests switch it.
 *
 *   const sefaz = defineCounterpart({
 *     name: "sefaz",
 *     title: "SEFAZ",
 *     refusals: { "539": "Duplicidade de NF-e com diferença na chave de acesso" },
 *     decide: (nfe: NfeJson) => (isKnown(nfe) ? { refused: "539" } : { protocolo: newProtocol() }),
 *   });
 *   const { answer, refused } = await sefaz.ask(context, chave, nfe);
 */
import type { Context } from "./context.ts";
import { invalid } from "./errors.ts";
import type { JsonObject } from "./protoJson.ts";
import { definePage, demoPage, escapeHtml } from "./pages.ts";
import { path } from "./rules.ts";
import type { Store } from "./store.ts";

export interface Objection<Code extends string = string> {
  /** The official code. */
  code: Code;
  text: string;
}

/** What a service decided: either its answer or its refusal. */
export type Decision<Answer> = { answer: Answer; refused?: undefined } | { refused: Objection; answer?: undefined };

/** A refusal by its code. `detail` follows the official text, such as the item that is wrong. */
export interface Refused<Code extends string = string> {
  refused: Code;
  detail?: string;
}

/** The service did not answer. After "down" the request surely did not arrive; after "timeout" only `find` tells what was decided. */
export class NoAnswer extends Error {
  readonly reason: "down" | "timeout";

  constructor(title: string, reason: "down" | "timeout") {
    super(reason === "down" ? `${title}: o serviço está fora do ar.` : `${title}: o serviço não respondeu a tempo.`);
    this.reason = reason;
  }
}

const modes = {
  ok: "Em ordem",
  slow: "Lento: responde depois de alguns segundos",
  silent: "Mudo: decide, mas a resposta se perde",
  refusing: "Recusa tudo",
  down: "Fora do ar",
};

export interface Condition {
  mode: keyof typeof modes;
  /** How long a slow answer takes, and how long a caller waits for a lost one; tests set 0. */
  seconds?: number;
  /** The code of its refusals, and the text if the code is not among `refusals`. */
  code?: string;
  text?: string;
}

interface Definition<Request, Answer extends object, Code extends string> {
  name: string;
  title: string;
  /** Official code and text. */
  refusals: Record<Code, string>;
  /** Decides like the real service, synchronously; what it changes is stored in the same transaction. */
  decide: (request: Request, context: Context) => Answer | Refused<Code>;
  /** Answers a request that was accepted before (same idempotency key); missing: the first answer again. */
  decideAgain?: (request: Request, before: Answer, context: Context) => Answer | Refused<Code>;
  /** Seconds after which callers give up. */
  timeoutSeconds?: number;
}

export interface Counterpart<Request, Answer extends object> {
  /** Sends a request, with its idempotency key. Takes its time like a network call, and throws `NoAnswer`. */
  ask: (context: Context, key: string, request: Request) => Promise<Decision<Answer>>;
  /** The decision on the request with this key, or nothing if it never arrived. Throws `NoAnswer` as well. */
  find: (context: Context, key: string) => Promise<Decision<Answer> | undefined>;
  /**
   * Registers something once: if a decision exists for this key, also one whose answer was lost, that one is answered.
   * Otherwise `request` is made, which may refuse, and sent. `isFirst` skips the look-up, where nobody has asked before.
   */
  askOnce: (
    context: Context,
    key: string,
    request: () => Request,
    options?: { isFirst?: boolean },
  ) => Promise<Decision<Answer>>;
  /** Changes the stored answer by what happens later on the service's side, such as a customer paying his boleto. */
  amend: (context: Context, key: string, answer: Answer) => void;
}

const CONDITION = "gateway.CounterpartCondition";
const TIMEOUT = 15;
const MOST_SECONDS = 120;
const known = new Map<string, Pick<Definition<never, object, string>, "title" | "refusals">>();

const conditionOf = (store: Store, name: string): Condition =>
  (store.get(CONDITION, "", name)?.data as Condition | undefined) ?? { mode: "ok" };

export function switchCounterpart(store: Store, name: string, condition: Condition): void {
  if (!known.has(name)) throw invalid(`Não existe o serviço "${name}".`, "name");
  store.put(CONDITION, "", { id: name, data: { ...condition } });
}

const wait = (seconds: number) => new Promise((resolve) => setTimeout(resolve, seconds * 1000));

export function defineCounterpart<Request, Answer extends object, const Code extends string>(
  definition: Definition<Request, Answer, Code>,
): Counterpart<Request, Answer> {
  const { name, title, refusals, decide, decideAgain = (_, before) => before, timeoutSeconds = TIMEOUT } = definition;
  known.set(name, { title, refusals });
  const decisions = `gateway.Counterpart.${name}`;
  const stored = ({ store, orgId }: Context, key: string) =>
    store.get(decisions, orgId, key)?.data as Decision<Answer> | undefined;
  const keep = ({ store, orgId }: Context, key: string, decision: Decision<Answer>) =>
    store.put(decisions, orgId, { id: key, data: decision as unknown as JsonObject });

  /** Simulates the network: the service may be down, slow or silent. */
  async function call<T>({ store }: Context, work: (condition: Condition) => T): Promise<T> {
    const condition = conditionOf(store, name);
    const { mode, seconds } = condition;
    if (mode === "down") throw new NoAnswer(title, "down");
    // On its way there: what the caller has just prepared may have taken long, and so may the decision.
    await wait(0);
    const result = work(condition);
    if (mode === "silent" || (mode === "slow" && (seconds ?? 0) > timeoutSeconds)) {
      await wait(Math.min(seconds ?? timeoutSeconds, timeoutSeconds));
      throw new NoAnswer(title, "timeout");
    }
    await wait(mode === "slow" ? (seconds ?? 0) : 0);
    return result;
  }

  function judge(
    context: Context,
    key: string,
    request: Request,
    { mode, code = "", text }: Condition,
  ): Decision<Answer> {
    const before = stored(context, key);
    // A request that was accepted stays so, whatever a second call is answered.
    const isAccepted = before?.answer !== undefined;
    if (mode === "refusing" && !isAccepted) {
      return { refused: { code, text: text || refusals[code as Code] || "Recusado" } };
    }
    const result = isAccepted ? decideAgain(request, before.answer!, context) : decide(request, context);
    if (!("refused" in result)) return { answer: result as Answer };
    const { refused, detail } = result as Refused<Code>;
    return { refused: { code: refused, text: [refusals[refused], detail].filter(Boolean).join(" ") } };
  }

  const counterpart: Counterpart<Request, Answer> = {
    ask: (context, key, request) =>
      call(context, (condition) =>
        context.transaction(() => {
          const decision = judge(context, key, request, condition);
          if (decision.answer || !stored(context, key)?.answer) keep(context, key, decision);
          return decision;
        }),
      ),
    find: (context, key) => call(context, () => stored(context, key)),
    async askOnce(context, key, request, { isFirst = false } = {}) {
      const before = isFirst ? undefined : await counterpart.find(context, key);
      if (before?.answer) return before;
      const decision = await counterpart.ask(context, key, request());
      // Refused as a duplicate: another caller was quicker, and its answer counts.
      const first = decision.refused ? await counterpart.find(context, key) : undefined;
      return first?.answer ? first : decision;
    },
    amend: (context, key, answer) => keep(context, key, { answer }),
  };
  return counterpart;
}

path(
  "POST",
  "/public/counterparts",
  ({ name, mode, seconds, code, text }, { store }) => {
    if (typeof mode !== "string" || !Object.hasOwn(modes, mode))
      throw invalid("Escolha como o serviço se comporta.", "mode");
    const wait = Number(seconds || 0);
    if (!(wait >= 0 && wait <= MOST_SECONDS)) throw invalid(`Use de 0 a ${MOST_SECONDS} segundos.`, "seconds");
    switchCounterpart(store, String(name), {
      mode: mode as Condition["mode"],
      ...(mode === "slow" && { seconds: wait }),
      ...(mode === "refusing" && { code: String(code ?? "").slice(0, 20), text: String(text ?? "").slice(0, 300) }),
    });
    return {};
  },
  { public: true },
);

const option = (value: string, text: string, isChosen: boolean) =>
  `<option value="${escapeHtml(value)}"${isChosen ? " selected" : ""}>${escapeHtml(text)}</option>`;

function card(
  store: Store,
  [name, { title, refusals }]: [string, { title: string; refusals: Record<string, string> }],
): string {
  const { mode, seconds = 8, code = "", text = "" } = conditionOf(store, name);
  const isOwn = Boolean(code) && !Object.hasOwn(refusals, code);
  const codes = Object.entries(refusals).map(([known, words]) => option(known, `${known} ${words}`, known === code));
  return `<form data-mode="${mode}">
    <h2>${escapeHtml(title)}</h2>
    <input type="hidden" name="name" value="${escapeHtml(name)}">
    <label>Comportamento
      <select name="mode">${Object.entries(modes)
        .map(([value, words]) => option(value, words, value === mode))
        .join("")}</select></label>
    <label class="slow">Segundos <input name="seconds" type="number" min="0" max="${MOST_SECONDS}" value="${seconds}"></label>
    <label class="refusing">Recusa
      <select name="known">${codes.join("")}${option("", "Outra", isOwn)}</select></label>
    <div class="refusing own">
      <label>Código <input name="code" maxlength="20" value="${isOwn ? escapeHtml(code) : ""}"></label>
      <label>Texto <input name="text" maxlength="300" value="${isOwn ? escapeHtml(text) : ""}"></label>
    </div>
    <output role="status"></output>
  </form>`;
}

const style = `
  form { margin-top: 16px; padding: 16px 20px; border: 1px solid var(--line); border-radius: 10px; background: var(--card); }
  h2 { margin: 0 0 8px; font-size: 16px; }
  label { display: block; margin-top: 8px; font-size: 13px; color: var(--muted); }
  select, input { box-sizing: border-box; width: 100%; margin-top: 4px; padding: 8px; border: 1px solid var(--line); border-radius: 6px;
    background: var(--page); color: CanvasText; font: 15px system-ui; }
  form:not([data-mode="slow"]) .slow, form:not([data-mode="refusing"]) .refusing, form:not([data-own]) .own { display: none; }
  output { display: block; min-height: 20px; margin-top: 8px; font-size: 13px; }
`;

const script = `
  for (const form of document.querySelectorAll("form")) {
    const show = () => {
      form.dataset.mode = form.mode.value;
      form.toggleAttribute("data-own", !form.known.value);
    };
    const save = async () => {
      show();
      const { known, ...values } = Object.fromEntries(new FormData(form));
      if (known) Object.assign(values, { code: known, text: "" });
      const answer = await fetch("/api/public/counterparts", { method: "POST", body: JSON.stringify(values) });
      form.querySelector("output").textContent = answer.ok ? "Vale a partir da próxima chamada." : (await answer.json()).message;
    };
    form.addEventListener("change", save);
    form.addEventListener("submit", (event) => { event.preventDefault(); save(); });
    show();
  }
`;

const COUNTERPARTS_PATH = "/servicos-externos";

definePage(COUNTERPARTS_PATH, (store) => {
  const cards = [...known]
    .sort(([, a], [, b]) => a.title.localeCompare(b.title, "pt-BR"))
    .map((entry) => card(store, entry));
  return demoPage({
    title: "Serviços externos",
    intro:
      "Este servidor não fala com ninguém lá fora: ele mesmo faz o papel destes serviços. Escolha como cada um se comporta.",
    body: cards.join("") || "<p>Nenhum serviço ainda.</p>",
    style,
    script,
  });
});
