/*
 * Checks the rules of CRM automations by what they leave in the store: activities, e-mails,
 * notifications, runs and the state of the deal. Automations are saved through their routes, while
 * deals are mostly created and moved by the shared functions, and a rule for entering a stage acts
 * within that very call. Rules that count days need the faked clock moved on, then findWaiting to
 * find the deals and runTasks to act for them, in that order. E-mails held back by a send window
 * need only runTasks. The tests share the variable ana, which gets a fresh store before each of
 * them.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeEach, expect, it, vi } from "vitest";
import { ActivitySchema } from "#schema/crm_activity/crm_activity_pb.js";
import {
  PipelineAutomationSchema,
  type PipelineAutomationJson,
  type RuleJson,
  type RunJson,
} from "#schema/crm_automation/crm_automation_pb.js";
import { PipelineSchema } from "#schema/crm_pipeline/crm_pipeline_pb.js";
import { NotificationSchema } from "#schema/notification/notification_pb.js";
import { OrgSchema } from "#schema/org/org_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { Context } from "../../core/context.ts";
import { mailsTo } from "../../core/outbox.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { Store } from "../../core/store.ts";
import { setSubscription } from "../privacy/shared/subscriptions.ts";
import { findWaiting, runTasks } from "./automations.rules.ts";
import "./takenDeals.rules.ts";
import { addInteraction, closeDeal, createDeal, getDeal, moveDeal, reopenDeal } from "./shared/deals.ts";

const folder = mkdtempSync(join(tmpdir(), "orbiva-automations-"));
const stores: Store[] = [];
const { findRoute } = await import("../../core/routes.ts");
/**
 * The helpers below read this variable when they are called, so they work on the store of the
 * running test.
 */
let ana: Context;
const DAY = 86_400_000;
/**
 * Counts from the faked present, so calls add up: later(2) and then later(1) make three days. Only
 * the clock moves; whatever has fallen due still waits for findWaiting and runTasks.
 */
const later = (days: number) => vi.setSystemTime(Date.now() + days * DAY);

beforeEach(() => {
  // Only Date is faked, so real timers and promises go on as usual. The clock starts on a Monday
  // at ten in the morning, local time, on which the tests with nights, mornings and weekdays
  // build.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(2026, 11, 21, 10) });
  // The number of stores opened so far names the folder, so no test sees the records of another.
  const store = new Store(join(folder, String(stores.length)));
  stores.push(store);
  const system = new Context(store, { orgId: "loja" });
  system.records(OrgSchema, "").create({ name: "Loja", status: "STATUS_ACTIVE" }, "loja");
  system.records(UserGroupSchema).create({ name: "Chefia", administrator: true }, "chefia");
  const user = system.users.create(
    { name: "Ana", orgs: { loja: { groupId: "chefia", status: "USER_STATUS_ACTIVE" } } },
    "ana",
  );
  // A deal names a person as responsible, and this person is tied to the user Ana by usuarioId.
  // Bia's name below holds a tag on purpose, so that a test can see it escaped in an e-mail.
  system.records(PersonSchema).create({ name: "Ana", usuarioId: "ana" }, "vendedora");
  system.records(PersonSchema).create({ name: "Bia <b>", contacts: [{ email: "bia@abre.example" }] }, "bia");
  // A deal created without a stageId starts in the first of these stages, "a"; many tests rely on
  // that.
  system
    .records(PipelineSchema)
    .create({ name: "Vendas", stages: ["a", "b", "c"].map((id) => ({ id, name: `Etapa ${id}` })) }, "vendas");
  ana = new Context(store, { orgId: "loja", user });
});
afterEach(() => vi.useRealTimers());
afterAll(() => {
  // The stores are closed before their common folder is deleted.
  for (const open of stores) open.close();
  rmSync(folder, { recursive: true });
});

/**
 * Runs the handler of a route directly with Ana's context, without a server. A path that matches
 * no route makes the destructuring throw, so a mistyped path fails the test.
 */
async function call<T>(verb: string, path: string, body: object = {}): Promise<T> {
  const { route, parameters } = findRoute(verb, path)!;
  return (await route.run(body as JsonObject, parameters, ana)) as T;
}
/**
 * Goes through the route, so an active automation that cannot act is refused here too. The fields
 * in more are spread last and win over the defaults: { status: "draft" } saves a draft. The answer
 * carries the ids needed for later changes.
 */
const save = async (rules: RuleJson[], more: PipelineAutomationJson = {}) =>
  (
    await call<{ pipelineAutomation: PipelineAutomationJson }>("POST", "/crm/automations", {
      pipelineAutomation: { name: "Regras", pipelineId: "vendas", status: "active", rules, ...more },
    })
  ).pipelineAutomation;
/**
 * The newest run comes first; tests that look at index 0 mean the latest one.
 */
const runs = async () => (await call<{ runs: RunJson[] }>("POST", "/crm/automations/runs/list")).runs;
const action = (type: string, parameters: object = {}) => ({ type, configuration: JSON.stringify(parameters) });
/**
 * Names no stage, so the deal enters "a" and the rules for that stage act before this call
 * returns.
 */
const deal = () => createDeal(ana, { title: "Cestas", dealData: { personId: "bia", responsibleId: "vendedora" } });

// Having left the mailings, Bia gets nothing for a deal that the staff enters, and the seller is
// told instead. A request of her own through the site, made afterwards, opens the way again.
it("answers who has asked since he left the mailings, and tells the seller of everybody else whom it did not write to", async () => {
  await save([{ stageId: "a", actions: [action("send_email", { subject: "{{deal.title}}", body: "Recebemos" })] }]);
  setSubscription({ company: ana, email: "bia@abre.example" }, false);
  deal();
  later(1);
  // A context without a user stands for the site, in contrast to Ana's, which stands for the
  // staff.
  const site = new Context(ana.store, { orgId: ana.orgId });
  createDeal(site, { title: "Pediu no site", dealData: { personId: "bia", responsibleId: "vendedora" } });
  expect(mailsTo(ana.store, "bia@abre.example").map(({ subject }) => subject)).toEqual(["Pediu no site"]);
  expect(ana.records(NotificationSchema).list()).toMatchObject([{ title: "Cestas: a automação não agiu" }]);
  // She writes again by the site while a deal of the staff is open.
  const open = createDeal(ana, { title: "Festa", dealData: { personId: "bia", stageId: "b" } });
  // The deal was opened by the staff in "b", where no rule acts. This contact through the site is
  // what lets the move to "a" send the e-mail.
  addInteraction(site, open.id!, { content: "Novo contato pelo site", isInternal: true });
  moveDeal(ana, open.id!, { stageId: "a" });
  expect(mailsTo(ana.store, "bia@abre.example").map(({ subject }) => subject)).toContain("Festa");
});

it("writes to the one of a company's contacts who has asked, by his name", async () => {
  await save([
    { stageId: "a", actions: [action("send_email", { subject: "Oi", body: "Olá, {{person.first_name}}" })] },
  ]);
  // The wanted contact is second in the list, so a rule that simply took the first one would write
  // to Compras and fail the test.
  const contacts = ["Compras", "Renata"].map((name) => ({ name, email: `${name.toLowerCase()}@h.example` }));
  ana.records(PersonSchema).create({ name: "Hotel", contacts }, "hotel");
  const { id = "" } = createDeal(ana, {
    title: "Festa",
    dealData: { personId: "hotel", contactEmail: "renata@h.example" },
  });
  expect(mailsTo(ana.store, "renata@h.example")).toMatchObject([{ html: "Olá, Renata" }]);
  // The body leaves out contactEmail, and the stored one must survive the update; otherwise later
  // e-mails would lose track of who had asked.
  await call("PUT", `/crm/deals/${id}`, { deal: { title: "Festa", dealData: { personId: "hotel" } } });
  expect(getDeal(ana, id).dealData!.contactEmail).toBe("renata@h.example");
  expect(mailsTo(ana.store, "compras@h.example")).toEqual([]);
});

// The deal enters "b" twice, but a rule without runOnEveryEntry acts once for a deal: one activity
// and one e-mail remain. The name "Bia <b>" gives the first name "Bia", and in the HTML its tag is
// escaped and the line break becomes a br element.
it("makes a task and writes to the customer when a deal enters a stage, and tells the seller after three days: each once", async () => {
  await save([
    {
      stageId: "b",
      actions: [
        action("create_activity", { title: "Ligar para {{person.first_name}}", due_in_days: 1 }),
        action("send_email", { subject: "{{deal.title}}", body: "Olá, {{person.name}}\nTudo bem?" }),
      ],
    },
    {
      stageId: "b",
      trigger: { type: "stuck_in_stage_days", days: 3 },
      actions: [action("notify", { title: "{{deal.title}} parada em {{deal.stage}}", only_responsible: true })],
    },
  ]);
  const { id } = deal();
  moveDeal(ana, id!, { stageId: "b" });
  moveDeal(ana, id!, { stageId: "a" });
  moveDeal(ana, id!, { stageId: "b" });
  expect(ana.records(ActivitySchema).list()).toMatchObject([
    {
      title: "Ligar para Bia",
      dealId: id,
      responsibleId: "vendedora",
      dueAt: "2026-12-22T21:00:00.000Z",
    },
  ]);
  expect(mailsTo(ana.store, "bia@abre.example")).toMatchObject([
    { subject: "Cestas", html: "Olá, Bia &#60;b&#62;<br>Tudo bem?" },
  ]);
  const told = () =>
    ana
      .records(NotificationSchema)
      .list()
      .map(({ title }) => title);
  // After two days nobody is told, after three the seller is, and after four there is still just
  // one notification. Calling findWaiting twice in a row shows that a deal found twice is not
  // handled twice.
  for (const days of [2, 1, 1]) {
    later(days);
    findWaiting(ana);
    findWaiting(ana);
    runTasks(ana);
    expect(told()).toHaveLength(days === 2 ? 0 : 1);
  }
  expect((await runs()).map(({ status, triggerType }) => [status, triggerType])).toEqual([
    ["success", "stuck_in_stage_days"],
    ["success", "entered_stage"],
  ]);
});

// Creating the deal in "a" sends it to "b", and the second rule sends it back to "a". There the
// chain stops after two runs, although both rules may act on every entry; without that stop the
// call would go round for ever.
it("ends a chain of rules that send a deal to each other", async () => {
  await save([
    { stageId: "a", runOnEveryEntry: true, actions: [action("move_stage", { stage_id: "b" })] },
    { stageId: "b", runOnEveryEntry: true, actions: [action("move_stage", { stage_id: "a" })] },
  ]);
  const { id } = deal();
  expect([getDeal(ana, id).dealData!.stageId, (await runs()).length]).toEqual(["a", 2]);
});

// Closing removes open tasks that rules have made, but not "Visitar", whose due date somebody has
// changed, nor "Devolver amostra", which was entered by hand. "Combinar a entrega", made in the
// stage where the deal was closed, outlives a won deal but not a lost one.
it("what a rule has asked for goes with the closed deal, and comes back with it; what somebody needs afterwards stays", async () => {
  const task = (title: string) => action("create_activity", { title });
  await save([
    { stageId: "a", actions: [task("Ligar"), task("Visitar")] },
    { stageId: "c", actions: [task("Combinar a entrega")] },
  ]);
  const { id = "" } = deal();
  const open = () =>
    ana
      .records(ActivitySchema)
      .list({ match: { dealId: id } })
      .map(({ title }) => title)
      .toSorted();
  // Only this task gets a new due date; "Ligar", made by the same rule, is left as it was for
  // comparison.
  const visit = ana.records(ActivitySchema).first({ match: { title: "Visitar" } })!;
  await call("PUT", `/crm/activities/${visit.id}`, {
    activity: { dueAt: "2027-02-01T12:00:00Z" },
    updateMask: { paths: ["dueAt"] },
  });
  await call("POST", `/crm/activities`, { activity: { title: "Devolver amostra", dealId: id } });
  later(1);
  moveDeal(ana, id, { stageId: "c" });
  later(1);
  closeDeal(ana, id, { outcome: "DEAL_OUTCOME_CONCLUDED" });
  expect(open()).toEqual(["Combinar a entrega", "Devolver amostra", "Visitar"]);
  // Reopening brings back "Ligar", which the closing had taken away.
  reopenDeal(ana, id);
  expect(open()).toEqual(["Combinar a entrega", "Devolver amostra", "Ligar", "Visitar"]);
  closeDeal(ana, id, { outcome: "DEAL_OUTCOME_LOST" });
  expect(open()).toEqual(["Devolver amostra", "Visitar"]);
});

// Switching runOnEveryEntry in either direction must not make a rule act again for a stay it has
// already dealt with. Only a new stay that lasts two days brings the second letter.
it("repeats nothing for the deals in a stage when a rule is told to act on every entry, or no longer", async () => {
  const letter = action("send_email", { subject: "Viu a proposta?", body: "Oi" });
  const trigger = { type: "stuck_in_stage_days", days: 2 };
  const { id, ...automation } = await save([
    { trigger, actions: [letter] },
    { stageId: "a", runOnEveryEntry: true, actions: [action("create_activity")] },
  ]);
  const waiting = deal();
  const anHourLater = () => (findWaiting(ana), runTasks(ana));
  later(2);
  anHourLater();
  // Turns the setting round for both rules: the letter may now repeat, while the activity no
  // longer does. The rules keep their ids, so they remain the same rules for the deals they have
  // served.
  const rules = automation.rules!.map((entry) => ({ ...entry, runOnEveryEntry: !entry.runOnEveryEntry }));
  await call("PUT", `/crm/automations/${id}`, { pipelineAutomation: { ...automation, rules } });
  anHourLater();
  // Coming back to "a" starts a new stay. The activity rule now acts once per deal and adds
  // nothing, and the letter has to wait for its two days again.
  moveDeal(ana, waiting.id!, { stageId: "b" });
  moveDeal(ana, waiting.id!, { stageId: "a" });
  expect(mailsTo(ana.store, "bia@abre.example")).toHaveLength(1);
  expect(ana.records(ActivitySchema).list()).toHaveLength(1);
  later(2);
  anHourLater();
  expect(mailsTo(ana.store, "bia@abre.example")).toHaveLength(2);
});

// The first deal had waited ten days when the rule began, far beyond its three, so it is passed
// over even at thirteen. The second reaches three days under the rule and gets the activity.
it("leaves deals alone that had waited longer when the rule began", async () => {
  deal();
  later(10);
  await save([{ trigger: { type: "stuck_in_stage_days", days: 3 }, actions: [action("create_activity")] }]);
  const young = deal();
  later(3);
  findWaiting(ana);
  runTasks(ana);
  expect(ana.records(ActivitySchema).list()).toMatchObject([{ dealId: young.id }]);
});

// Each row gives an action, its parameters and a part of the message expected on refusal. The same
// rule may still be saved as a draft, so unfinished work can be kept.
it.each([
  ["move_stage", {}, "para qual etapa"],
  ["move_stage", { stage_id: "gone" }, "para qual etapa"],
  ["send_email", { subject: "Oi" }, "assunto e o texto"],
  ["send_email", { subject: "Oi", body: "Olá, {{nome}}" }, "Troque {{nome}}"],
  ["mark_outcome", { outcome: "LOST" }, "motivo da perda"],
])("activates no rule that cannot act: %s %o", async (type, parameters, reason) => {
  const funnel = ana.records(PipelineSchema).get("vendas");
  // Once the funnel has loss reasons, a rule that marks a deal as lost must name one. The last row
  // depends on this; the others fail whatever the funnel holds.
  ana.records(PipelineSchema).update("vendas", { ...funnel, lossReasons: [{ id: "preco", name: "Preço" }] });
  await expect(save([{ actions: [action(type, parameters)] }])).rejects.toThrow(reason);
  await save([{ actions: [action(type, parameters)] }], { status: "draft" });
});

// The rule is valid when saved, since the funnel has no loss reasons yet. Adding one afterwards
// makes it fail for the next deal, which stays open until the rule is mended.
it("acts for the deals that a rule has missed once it is mended, and only once", async () => {
  const { id, rules } = await save([{ actions: [action("mark_outcome", { outcome: "LOST" })] }]);
  const funnel = ana.records(PipelineSchema).get("vendas");
  ana.records(PipelineSchema).update("vendas", { ...funnel, lossReasons: [{ id: "preco", name: "Preço" }] });
  const missed = deal();
  expect(getDeal(ana, missed.id!).status).toBe("STATUS_OPEN");
  // Spreading the saved rule keeps its id, which ties the mended rule to the run that failed.
  const mended = [{ ...rules![0], actions: [action("mark_outcome", { outcome: "LOST", loss_reason_id: "preco" })] }];
  // Saving "Uma" acts for the missed deal at once. Saving "Duas" with the same rules must add no
  // run, so one success and one failure are left.
  for (const name of ["Uma", "Duas"])
    await call("PUT", `/crm/automations/${id}`, {
      pipelineAutomation: { name, rules: mended },
      updateMask: { paths: ["name", "rules"] },
    });
  expect(getDeal(ana, missed.id!).status).toBe("STATUS_CLOSED");
  expect((await runs()).map(({ status }) => status)).toEqual(["success", "failed"]);
});

// At ten in the evening both e-mails wait for the window, while the loss is tried at once and
// fails. One action failing does not stop those after it, and the run counts as partial.
it("lets e-mails wait for the morning, and notes what failed", async () => {
  vi.setSystemTime(new Date(2026, 11, 21, 22));
  await save(
    [
      {
        actions: [
          action("send_email", { subject: "Oi", body: "Oi" }),
          action("mark_outcome", { outcome: "LOST" }),
          action("send_email", { subject: "Oi", body: "Oi", from_email: "chefe@outra.example" }),
        ],
      },
    ],
    { sendWindow: { startTime: "08:00", endTime: "18:00", weekdays: [1, 2, 3, 4, 5] } },
  );
  // Comes after the saving on purpose: with a loss reason in the funnel, the active rule would
  // have been refused.
  ana
    .records(PipelineSchema)
    .update("vendas", { ...ana.records(PipelineSchema).get("vendas"), lossReasons: [{ id: "preco", name: "Preço" }] });
  deal();
  expect((await runs())[0]).toMatchObject({
    status: "partial",
    actionResults: [
      { status: "waiting" },
      { status: "failed", error: "Escolha o motivo da perda." },
      { status: "waiting" },
    ],
  });
  expect(mailsTo(ana.store, "bia@abre.example")).toHaveLength(0);
  vi.setSystemTime(new Date(2026, 11, 22, 8, 1));
  runTasks(ana);
  // The second call must find nothing left to send. Of the two e-mails one goes out; the other
  // fails because its sender is no address of the account.
  runTasks(ana);
  expect(mailsTo(ana.store, "bia@abre.example")).toHaveLength(1);
  expect((await runs())[0]).toMatchObject({
    status: "partial",
    actionResults: [
      { status: "success" },
      { status: "failed" },
      { error: expect.stringContaining("não é um endereço da conta") },
    ],
  });
});

// A rule without a stage greets a deal once, when it enters the funnel, and not at each further
// stage. The deal that was there before the rule gets no greeting even when it moves on.
it("welcomes who comes into the funnel, and nobody who was on his way before the rule began", async () => {
  const known = deal();
  later(1);
  await save([{ actions: [action("send_email", { subject: "Recebemos seu contato", body: "Oi" })] }]);
  moveDeal(ana, known.id!, { stageId: "b" });
  expect(mailsTo(ana.store, "bia@abre.example")).toEqual([]);
  const { id } = deal();
  moveDeal(ana, id!, { stageId: "b" });
  expect(mailsTo(ana.store, "bia@abre.example")).toHaveLength(1);
});

it("loses no deal that has become a sale, though nobody has closed it", async () => {
  const funnel = ana.records(PipelineSchema).get("vendas");
  ana.records(PipelineSchema).update("vendas", { ...funnel, lossReasons: [{ id: "mudo", name: "Não respondeu" }] });
  const lost = action("mark_outcome", { outcome: "LOST", loss_reason_id: "mudo" });
  await save([{ trigger: { type: "stuck_in_stage_days", days: 60 }, actions: [lost] }]);
  const [sold, silent] = [deal(), deal()];
  // The two deals differ only in this closed quote, which points to the first by origemId. After
  // sixty days the rule closes that one as concluded in place of lost, and the other as lost.
  ana.records(PedidoSchema).create({ tipo: "orc", situacao: "FECHADO", origem: "crm.deal", origemId: sold.id });
  later(60);
  findWaiting(ana);
  runTasks(ana);
  const outcomes = [sold, silent].map(({ id }) => getDeal(ana, id!).dealData!.outcome);
  expect(outcomes).toEqual(["DEAL_OUTCOME_CONCLUDED", "DEAL_OUTCOME_LOST"]);
});

it("acts by a copied automation too for the deals for which the original has acted", async () => {
  const letter = (subject: string) => action("send_email", { subject, body: "Oi" });
  const { rules = [] } = await save([{ stageId: "a", actions: [letter("Recebemos")] }]);
  // The copy is sent with the id of the original rule. What has been done must therefore not be
  // remembered by the rule's id alone, or the deal would count as already served in "b".
  await save([{ ...rules[0], stageId: "b", actions: [letter("Sua proposta")] }]);
  moveDeal(ana, deal().id!, { stageId: "b" });
  expect(mailsTo(ana.store, "bia@abre.example").map(({ subject }) => subject)).toEqual(["Sua proposta", "Recebemos"]);
});

it("stands still when it is restored, in place of asking all who have waited since", async () => {
  const { id } = await save([
    { trigger: { type: "stuck_in_stage_days", days: 5 }, actions: [action("create_activity")] },
  ]);
  await call("DELETE", `/crm/automations/${id}`);
  deal();
  later(30);
  // By now the deal has stood for thirty days, well over the five of the rule. Restoring the
  // automation must not set it to work on such deals.
  ana.records(PipelineAutomationSchema).restore(id!);
  findWaiting(ana);
  runTasks(ana);
  expect(ana.records(ActivitySchema).list()).toEqual([]);
});

// Both deals are lost on day 2. The slip is reopened in the same moment and keeps its count, so it
// is due when looked at on day 12. The other is reopened on day 12 and starts from nought: four
// days later it is not due, after five it is.
it("counts the days of a lost deal anew once it is taken up again, and not after a slip", async () => {
  const trigger = { type: "stuck_in_stage_days", days: 5 };
  await save([{ trigger, actions: [action("create_activity", { title: "Está parada" })] }]);
  const [back, slip] = [deal().id!, deal().id!];
  const look = () => (
    findWaiting(ana),
    runTasks(ana),
    ana
      .records(ActivitySchema)
      .list()
      .map(({ dealId }) => dealId)
  );
  later(2);
  for (const id of [back, slip]) closeDeal(ana, id, { outcome: "DEAL_OUTCOME_LOST" });
  reopenDeal(ana, slip);
  later(10);
  reopenDeal(ana, back);
  expect(look()).toEqual([slip]);
  later(4);
  expect(look()).toEqual([slip]);
  later(1);
  expect(look().toSorted()).toEqual([back, slip].toSorted());
});

// Four customers get the same rules. A quote linked to the deal, or an order of 850 against a deal
// of 900, counts as a purchase and stops the question after seven days; an order of 30 does not.
// With an amount of 0 neither e-mail can be written.
it("asks nobody who has bought whether he is still interested, and names no amount that isn't known", async () => {
  const mail = (subject: string) => action("send_email", { subject, body: "{{deal.amount}}" });
  await save([
    { stageId: "a", actions: [mail("Sua proposta")] },
    { stageId: "a", trigger: { type: "stuck_in_stage_days", days: 7 }, actions: [mail("Ainda tem interesse?")] },
  ]);
  const person = (id: string) =>
    ana.records(PersonSchema).create({ name: id, contacts: [{ email: `${id}@a.example` }] }, id);
  const subjects = (id: string) => mailsTo(ana.store, `${id}@a.example`).map(({ subject }) => subject);
  for (const [personId, amount] of [
    ["quoted", 900],
    ["direct", 900],
    ["other", 900],
    ["unknown", 0],
  ] as const) {
    person(personId);
    const { id } = createDeal(ana, { title: personId, dealData: { personId, amount, responsibleId: "vendedora" } });
    // The sale is dated a day after the deal was created, so it can be taken as its result.
    const sale = { situacao: "FECHADO", dataHoraFechamento: new Date(Date.now() + DAY).toISOString() } as const;
    if (personId === "quoted")
      ana.records(PedidoSchema).create({ ...sale, tipo: "orc", origem: "crm.deal", origemId: id });
    // Gives undefined for "quoted" and "unknown", so these two get no order.
    const valorTotal = { direct: 850, other: 30 }[personId as string];
    if (valorTotal) ana.records(PedidoSchema).create({ ...sale, tipo: "ped", pessoa: { id: personId }, valorTotal });
  }
  later(7);
  findWaiting(ana);
  runTasks(ana);
  expect(["quoted", "direct", "other", "unknown"].map(subjects)).toEqual([
    ["Sua proposta"],
    ["Sua proposta"],
    ["Ainda tem interesse?", "Sua proposta"],
    [],
  ]);
  // The seller hears of each e-mail held back: one for each of the two buyers, and two for the
  // unknown amount, on entry and after seven days.
  expect(
    ana
      .records(NotificationSchema)
      .list()
      .map(({ title }) => title!.split(":")[0])
      .toSorted(),
  ).toEqual(["direct", "quoted", "unknown", "unknown"]);
});

it("tells the seller that a rule has lost his deal", async () => {
  const funnel = ana.records(PipelineSchema).get("vendas");
  ana.records(PipelineSchema).update("vendas", { ...funnel, lossReasons: [{ id: "mudo", name: "Não respondeu" }] });
  const lost = action("mark_outcome", { outcome: "LOST", loss_reason_id: "mudo" });
  await save([{ trigger: { type: "stuck_in_stage_days", days: 1 }, actions: [lost] }]);
  deal();
  later(1);
  findWaiting(ana);
  // The tasks run in a context without a user, so it is not through Ana's own context that the
  // deal gets lost. She is told as the user behind the seller.
  runTasks(new Context(ana.store, { orgId: "loja" }));
  expect(ana.records(NotificationSchema).list()).toMatchObject([
    { title: 'A oportunidade "Cestas" foi marcada como perdida' },
  ]);
});

// An e-mail that waits overnight is sent only if the deal still stands in the stage it was written
// for. Being closed by another rule of that same stage does not hold it back.
it("writes about the stage in which the deal still stands, also when a rule has closed it itself", async () => {
  const night = () => vi.setSystemTime(new Date(2026, 11, new Date().getDate(), 22));
  // Goes to just after the window opens on the next day, runs the tasks and gives the subjects of
  // everything Bia has received so far, not only that morning.
  const morning = () => {
    vi.setSystemTime(new Date(2026, 11, new Date().getDate() + 1, 8, 1));
    runTasks(ana);
    return mailsTo(ana.store, "bia@abre.example").map(({ subject }) => subject);
  };
  const mail = (subject: string) => action("send_email", { subject, body: "Oi" });
  night();
  await save(
    [
      { stageId: "b", actions: [action("create_activity"), mail("Sua amostra saiu")] },
      { stageId: "c", actions: [mail("Obrigado")] },
      { stageId: "c", actions: [action("mark_outcome", { outcome: "CONCLUDED" })] },
    ],
    { sendWindow: { startTime: "08:00", endTime: "18:00" } },
  );
  const { id } = deal();
  moveDeal(ana, id!, { stageId: "b" });
  moveDeal(ana, id!, { stageId: "a" });
  expect(morning()).toEqual([]);
  // The sample leaves later on: what was done for it is not done again.
  night();
  // The e-mail dropped before was never sent, so this entry makes it wait again. The activity was
  // made the first time and is not repeated.
  moveDeal(ana, id!, { stageId: "b" });
  expect(morning()).toEqual(["Sua amostra saiu"]);
  expect(ana.records(ActivitySchema).list()).toHaveLength(1);
  night();
  // Closing has no need to wait for the window, so the deal is closed this very night while
  // "Obrigado" is still waiting.
  moveDeal(ana, id!, { stageId: "c" });
  expect(getDeal(ana, id!).status).toBe("STATUS_CLOSED");
  expect(morning().toSorted()).toEqual(["Obrigado", "Sua amostra saiu"]);
});

it("sends an e-mail that waited while its rule got other steps, and says when that has lost it or was switched off", async () => {
  const window = { sendWindow: { startTime: "08:00", endTime: "18:00", weekdays: [1, 2, 3, 4, 5] } };
  const mail = action("send_email", { subject: "Oi", body: "Oi" });
  vi.setSystemTime(new Date(2026, 11, 21, 22));
  const saved = await save([{ actions: [mail] }], window);
  const [changed] = saved.rules!;
  deal();
  // Puts a new step in front of the waiting e-mail. In the morning the e-mail must still be found,
  // though it is no longer the first step, and the new step is not made up for.
  await call("PUT", `/crm/automations/${saved.id}`, {
    pipelineAutomation: { ...saved, rules: [{ ...changed, actions: [action("create_activity"), mail] }] },
  });
  vi.setSystemTime(new Date(2026, 11, 22, 8, 1));
  runTasks(ana);
  expect(ana.records(ActivitySchema).list()).toHaveLength(0);
  expect(mailsTo(ana.store, "bia@abre.example")).toHaveLength(1);
  // Goes to ten in the evening of the current day, puts the saved rule back, creates a deal whose
  // e-mail has to wait, and only then gives the rule the actions passed in.
  const nextNight = async (actions: RuleJson["actions"]) => {
    vi.setSystemTime(new Date(2026, 11, new Date().getDate(), 22));
    await call("PUT", `/crm/automations/${saved.id}`, { pipelineAutomation: saved });
    deal();
    await call("PUT", `/crm/automations/${saved.id}`, {
      pipelineAutomation: { ...saved, rules: [{ ...changed, actions }] },
    });
  };
  await nextNight([action("create_activity")]);
  vi.setSystemTime(new Date(2026, 11, 23, 8, 1));
  runTasks(ana);
  expect((await runs())[0]).toMatchObject({ status: "failed", error: "A regra mudou antes do envio." });
  await nextNight([mail]);
  // The mask names the status alone, so the rules stay as they are.
  const set = (status: string) =>
    call("PUT", `/crm/automations/${saved.id}`, { pipelineAutomation: { status }, updateMask: { paths: ["status"] } });
  // Returns how many e-mails Bia has received in all, so an unchanged number means that nothing
  // was sent.
  const sentAt = (day: number, hour: number, minute = 0) => {
    vi.setSystemTime(new Date(2026, 11, day, hour, minute));
    runTasks(ana);
    return mailsTo(ana.store, "bia@abre.example").length;
  };
  // Paused for a correction, it goes on with both who have waited meanwhile; not days later.
  await set("paused");
  expect(sentAt(24, 8, 1)).toBe(1);
  await set("active");
  // The number goes from one to three: besides the newest deal, the one whose run had failed is
  // served, since the rule has its e-mail back.
  expect(sentAt(24, 8, 20)).toBe(3);
  await nextNight([mail]);
  await set("paused");
  // This time the automation stays paused over the weekend. The e-mail is given up and its run
  // noted as failed, in place of waiting without end.
  expect([sentAt(25, 8, 1), sentAt(28, 8, 1)]).toEqual([3, 3]);
  expect((await runs())[0]).toMatchObject({ status: "failed", error: "A regra foi desligada antes do envio." });
});

// The test mail fills its placeholders from a deal of the given pipeline and names that deal in
// the answer. Blanks around the destination are cut off.
it("sends a test mail with the data of a deal", async () => {
  deal();
  const configuration = JSON.stringify({ subject: "Sobre {{deal.title}}", body: "Oi" });
  expect(
    await call("POST", "/crm/automations/test-email", {
      destination: " eu@abre.example ",
      configuration,
      pipelineId: "vendas",
    }),
  ).toMatchObject({ destination: "eu@abre.example", dealTitle: "Cestas" });
  expect(mailsTo(ana.store, "eu@abre.example")).toMatchObject([{ subject: "Sobre Cestas" }]);
});

it("a deal that is moved back and forth by night brings its customer one e-mail in the morning", async () => {
  vi.setSystemTime(new Date(2026, 11, 21, 20));
  const write = action("send_email", { subject: "Proposta", body: "Segue a proposta" });
  const sendWindow = { startTime: "08:00", endTime: "18:00" };
  await save([{ stageId: "b", runOnEveryEntry: true, actions: [write] }], { sendWindow });
  const { id = "" } = deal();
  // The deal enters "b" twice, a minute apart, after the window has closed. The rule may act on
  // every entry, yet the customer must find a single e-mail in the morning.
  for (const stageId of ["b", "a", "b"]) {
    vi.setSystemTime(Date.now() + 60_000);
    moveDeal(ana, id, { stageId });
  }
  vi.setSystemTime(new Date(2026, 11, 22, 8, 1));
  runTasks(ana);
  expect(mailsTo(ana.store, "bia@abre.example")).toHaveLength(1);
});
