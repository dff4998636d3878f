/*
 * Pins down how automation rules are described, sorted, copied from templates, fitted to another
 * event and timed. The cases start from a new rule with a few fields replaced, so they depend on
 * the defaults of novaRegraAutomacao. Expected texts are compared in full, in Portuguese, and a
 * change of wording or separator shows up here. Names of people, channels and widgets come in
 * through lookup maps, and several cases check what is shown when a name is absent.
 */
import { expect, it } from "vitest";
import {
  comparaRegras,
  copiaRegra,
  esperaDaRegra,
  falaDe,
  fieldOf,
  mudaEvento,
  actionOf,
  eventos,
  modelosDeRegra,
  nomeDoWidget,
  novaRegraAutomacao,
  regraDoModelo,
  regraInicial,
  regraUsaIa,
  resumoAcao,
  resumoAlcance,
  resumoRegra,
  resumoValoresCondicao,
  rotuloExecucao,
  segundosDe,
  textoDuracao,
  textoHa,
  type RegraAutomacao,
} from "./automationRules.ts";

const rule = (given: Partial<RegraAutomacao> = {}): RegraAutomacao => ({ ...novaRegraAutomacao(), ...given });
const send = (...params: string[]) => ({ type: actionOf("SEND_MESSAGE"), params });
/**
 * Shared by three tests: channel 1 or 4, shown as WhatsApp and E-mail, and more than 60 seconds
 * without a reply.
 */
const two = [
  { field: fieldOf("CHANNEL"), operator: "EQ", values: ["1", "4"] },
  { field: fieldOf("SECONDS_WAITING"), operator: "GT", values: ["60"] },
] as RegraAutomacao["conditions"];

it("tells a rule in one line", () => {
  const start = "Quando um cliente abre um atendimento";
  expect(resumoRegra(rule())).toBe(`${start} → nenhuma ação`);
  // With matchAny the conditions are joined by "ou", while the actions are separated by a dot.
  expect(
    resumoRegra(
      rule({ conditions: two, matchAny: true, actions: [send("Oi"), { type: actionOf("RESOLVE"), params: [] }] }),
    ),
  ).toBe(`${start} · Canal: WhatsApp, E-mail ou Segundos sem resposta mais de 60 → mensagem "Oi" · resolver`);
  const whole = rule({
    retryDelaysSeconds: [3600, 7200],
    aiTakesOver: true,
    sender: "OPERATOR",
    senderOperatorId: "u1",
    waitReplySeconds: 86_400,
    replyBranches: [
      { label: "Sim", words: [], actions: [] },
      { label: "", words: [], actions: [] },
    ],
    elseActions: [send("x")],
  });
  // The delays 3600 and 7200 are two repeats, told as 1 and 2 hours; 86,400 seconds become 1 day.
  const end =
    " · repete 2x (1 hora, 2 horas) · a IA continua a conversa · em nome de Ana · aguarda 1 dia → Sim / senão";
  expect(resumoRegra(whole, { senders: { u1: "Ana" } })).toBe(`${start} → nenhuma ação${end}`);
  // Without a wait for a reply the branches are not told, though the rule still has them.
  expect(resumoRegra({ ...whole, waitReplySeconds: 0 })).not.toContain("Sim");
});

// Message text is cut to 40 characters plus an ellipsis. Where a parameter is missing or empty,
// the text falls back to a general label or a question mark.
it.each([
  [send("a".repeat(100)), `mensagem "${"a".repeat(40)}…"`],
  [send(), "Enviar mensagem"],
  [{ type: actionOf("AI_MESSAGE"), params: [""] }, "IA escreve a mensagem"],
  [{ type: actionOf("ASSIGN_OPERATOR"), params: ["op-1"] }, "operador op-1"],
  [{ type: actionOf("ASSIGN_OPERATOR"), params: [] }, "operador ?"],
  [{ type: actionOf("SET_PRIORITY"), params: ["3"] }, "prioridade Alta"],
  [{ type: actionOf("CREATE_TASK"), params: ["Ligar", "1d", "ON_FAILURE"] }, 'tarefa "Ligar" se a mensagem falhar'],
])("tells an action: %j", (action, text) => expect(resumoAcao(action)).toBe(text));

it("names values, scope and widgets as far as it knows them", () => {
  expect(resumoValoresCondicao({ field: fieldOf("OPERATORS_ONLINE"), values: [] })).toBe("sim");
  // An id without a known name is shown as it is: "a" becomes Vendas and "b" stays.
  expect(
    resumoValoresCondicao({ field: fieldOf("DEPARTMENT_ID"), values: ["a", "b"] }, { departments: { a: "Vendas" } }),
  ).toBe("Vendas, b");
  // An unknown channel gets a general word instead of its id, and the department is not mentioned
  // beside the channels.
  expect(resumoAlcance(rule({ channelIds: ["c", "d"], departmentIds: ["a"] }), { channels: { c: "Balcão" } })).toBe(
    "Balcão, conexão",
  );
  // No widgets map means the names are not loaded yet; an empty map means the widget does not
  // exist. The two must give different texts.
  expect(resumoAlcance(rule({ widgetConfigId: "w" }))).toBe("Widget Nome não carregado");
  expect(resumoAlcance(rule({ widgetConfigId: "w" }), { widgets: {} })).toBe("Widget Widget não encontrado");
  expect([nomeDoWidget(undefined), resumoAlcance(rule())]).toEqual(["Todos os widgets", "Todos os canais"]);
  expect([rotuloExecucao("partial"), rotuloExecucao("parou")]).toEqual([
    { text: "parcial", tone: "warning" },
    { text: "parou", tone: "default" },
  ]);
  // Rounding comes before multiplying: 2.6 becomes 3, and 3 × 3600 is 10,800, not 9360. Negative
  // amounts end at 0, and null stays undefined rather than turning into 0.
  expect([segundosDe(2.6, 3600), segundosDe(-4, 60), segundosDe(null, 60)]).toEqual([10_800, 0, undefined]);
  // The ages are 20 seconds, 59 minutes and 2 hours 50 minutes; the last is rounded down to 2
  // hours.
  expect(
    ["11:59:40", "11:01:00", "09:10:00"].map((time) =>
      textoHa(`2026-12-22T${time}Z`, Date.parse("2026-12-22T12:00:00Z")),
    ),
  ).toEqual(["agora", "há 59 minutos", "há 2 horas"]);
  // A larger unit is used when it divides evenly, so 90 seconds stay seconds.
  expect([textoDuracao(90), textoDuracao(60), textoDuracao(172_800)]).toEqual(["90 segundos", "1 minuto", "2 dias"]);
});

it("lists rules by their place, those about pages first, then by name", () => {
  const page = [{ field: fieldOf("VISITOR_PAGE_URL"), operator: "EQ", values: [] }] as RegraAutomacao["conditions"];
  const list = [
    { name: "b" },
    { name: "á" },
    { name: "z", conditions: page },
    { name: "x", position: 5 },
    { name: "y", position: 2 },
  ];
  // Positions 2 and 5 come first. Of those without a position, z leads because of its page
  // condition, and á goes before b, which a plain comparison of character codes would reverse.
  expect(list.toSorted(comparaRegras).map(({ name }) => name)).toEqual(["y", "x", "z", "á", "b"]);
});

it("hands out rules that change nobody else's", () => {
  const taken = regraDoModelo("convite");
  // Changes a nested array on purpose: a shallow copy of the template would carry this into the
  // next rule handed out.
  taken.actions[0]!.params[0] = "Mudado";
  expect(regraDoModelo("convite").actions[0]!.params[0]).not.toBe("Mudado");
  expect(regraDoModelo("nenhum")).toEqual(novaRegraAutomacao());
  expect(regraInicial("sem-resposta", "w").widgetConfigId).toBe("w");
  // A reply branch is enough to count as using AI, even without words or actions.
  expect(regraUsaIa(rule({ replyBranches: [{ label: "", words: [], actions: [] }] }))).toBe(true);
  // Nothing a template does may be beyond its event.
  for (const { rule: own } of modelosDeRegra) {
    // mudaEvento changes its argument, so it works on a copy and the template stays available for
    // the comparison.
    const changed = copiaRegra(own);
    mudaEvento(changed, own.event);
    expect(changed).toEqual(own);
  }
});

it("keeps of a rule what its new event allows", () => {
  const changed = rule({
    actions: [send("Oi")],
    departmentIds: ["a"],
    sender: "RESPONSIBLE",
    delaySeconds: 60,
    sendWindow: true,
    elseActions: [send("x")],
    conditions: two,
  });
  mudaEvento(changed, "AUTOMATION_EVENT_VISITOR_BROWSING");
  // Nothing but the new event may differ from a fresh rule: the message, department, sender,
  // delay, window, else actions and conditions all go.
  expect(changed).toEqual(rule({ event: "AUTOMATION_EVENT_VISITOR_BROWSING" }));
  // The event's definition is passed in with mayActAtOnce off, and the delay then has to become
  // 3600 seconds.
  mudaEvento(changed, "AUTOMATION_EVENT_MESSAGE_CREATED", { ...eventos[1]!, mayActAtOnce: false });
  expect(changed.delaySeconds).toBe(3600);
});

it("knows in how many seconds the conditions hold", () => {
  const facts = { values: { CHANNEL: "1", VISITOR_PAGE_URL: "https://x.example/Preços" }, secondsWaiting: 20 };
  const wait = (given: Partial<RegraAutomacao>, more = {}) => esperaDaRegra(rule(given), { ...facts, ...more });
  // 20 of the 60 seconds have passed. GT is strict, so the wait is 41 seconds and not 40.
  expect(wait({ conditions: two })).toBe(41);
  // The channel already matches, and with matchAny one condition is enough, so there is no wait.
  expect(wait({ conditions: two, matchAny: true })).toBe(0);
  // Infinity stands for conditions that waiting cannot fulfil: here the waiting time is unknown,
  // and below the channel is one of the excluded values.
  expect(wait({ conditions: two }, { secondsWaiting: undefined })).toBe(Infinity);
  expect(wait({ conditions: [{ ...two[0]!, operator: "NEQ" }] })).toBe(Infinity);
  // "precos" is found in "Preços", so the comparison ignores case and accents.
  expect(wait({ conditions: [{ field: fieldOf("VISITOR_PAGE_URL"), operator: "CONTAINS", values: ["precos"] }] })).toBe(
    0,
  );
  // The words may stand apart and in the plural: "pedidos" answers to "pedido" and "boletos" to
  // "boleto". The second text has a form of the first word but nothing for "pedido", and does not
  // match.
  expect([
    falaDe("Quero CANCELAR os meus pedidos!", "cancelar pedido"),
    falaDe("a cancela da garagem", "cancelar pedido"),
    falaDe("Segunda via dos boletos", "boleto"),
  ]).toEqual([true, false, true]);
});
