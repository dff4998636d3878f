/*
 * Exercises the CRM rules through their routes, without a server: call looks up the route for a
 * verb and path and runs it as the current user. The rules modules are imported only for their
 * effect. Each test starts with a store of its own on disk, the user Ana and one funnel called
 * vendas, and reads results back through routes or directly from the records. Refusals are checked
 * by their text, since that is what the user gets to read.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, expect, it } from "vitest";
import { MessageSchema, type MessageJson } from "#schema/apps/message/message_pb.js";
import { ActivitySchema, type ActivityJson } from "#schema/crm_activity/crm_activity_pb.js";
import { PipelineAutomationSchema } from "#schema/crm_automation/crm_automation_pb.js";
import { PipelineSchema, type PipelineJson } from "#schema/crm_pipeline/crm_pipeline_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { Context } from "../../core/context.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { Store } from "../../core/store.ts";
import { outcome } from "../../core/testCompanies.ts";
import "./activities.rules.ts";
import "./deals.rules.ts";
import "./pipelines.rules.ts";
import "./uses.rules.ts";

const folder = mkdtempSync(join(tmpdir(), "orbiva-crm-"));
const stores: Store[] = [];
const { findRoute } = await import("../../core/routes.ts");
let ana: Context;

/**
 * Tests rely on this order and these numbers: new deals begin in contato with 40, and a move to
 * proposta gives 70. The last stage has no probability.
 */
const stages = [
  { id: "contato", name: "Contato", probability: 40 },
  { id: "proposta", name: "Proposta", probability: 70 },
  { id: "fechamento", name: "Fechamento" },
];

// The number of stores so far names the next folder, so no test sees the records of another. Since
// ana is set anew here, a test may put another user in its place.
beforeEach(() => {
  const store = new Store(join(folder, String(stores.length)));
  stores.push(store);
  ana = new Context(store, { orgId: "loja", user: new Context(store).users.create({ name: "Ana" }, "ana") });
  ana
    .records(PipelineSchema)
    .create({ name: "Vendas", stages, lossReasons: [{ id: "preco", name: "Preço" }] }, "vendas");
});
// Stores stay open until all tests are over, and are closed before their folder is removed.
afterAll(() => {
  for (const open of stores) open.close();
  rmSync(folder, { recursive: true });
});

/**
 * Runs as whoever ana is at that moment. A rule that refuses makes the promise reject, while a
 * path without a route fails at the destructuring. The result type is only asserted, not checked.
 */
async function call<T = { deal: MessageJson }>(verb: string, path: string, body: object = {}): Promise<T> {
  const { route, parameters } = findRoute(verb, path)!;
  return (await route.run(body as JsonObject, parameters, ana)) as T;
}
const create = async (title: string, dealData: MessageJson["dealData"] = {}) =>
  (await call("POST", "/crm/deals", { deal: { title, dealData } })).deal;
const list = async (request = {}) =>
  (await call<{ dealList: MessageJson[] }>("POST", "/crm/deals/list", request)).dealList;

it("takes what was still to be done about a deal into the bin with it, and out again", async () => {
  const { id: dealId = "" } = await create("Bar");
  for (const activity of [
    { title: "Ligar" },
    { title: "Visitou", completedAt: new Date().toISOString() },
    { title: "Engano" },
  ])
    await call("POST", "/crm/activities", { activity: { dealId, ...activity } });
  const titles = () =>
    ana
      .records(ActivitySchema)
      .list()
      .map(({ title }) => title)
      .toSorted();
  // This activity goes into the bin by itself, before the deal does. Restoring the deal must
  // therefore not bring it back, unlike "Ligar", which went with the deal.
  ana.records(ActivitySchema).hide(ana.records(ActivitySchema).first({ match: { title: "Engano" } })!.id!);
  await call("DELETE", `/crm/deals/${dealId}`);
  expect(titles()).toEqual(["Visitou"]);
  ana.records(MessageSchema).restore(dealId);
  expect(titles()).toEqual(["Ligar", "Visitou"]);
});

it("begins a deal in the first stage, with its chance and the next number", async () => {
  // A younger funnel takes no leads over, though it comes first by its name.
  const copied = stages.map((stage) => ({ ...stage, id: `${stage.id}-2` }));
  ana.records(PipelineSchema).create({ name: "Pós-venda", stages: copied });
  expect((await create(" Loja nova ")).dealData).toMatchObject({
    stageId: "contato",
    stageName: "Contato",
    probability: 40,
    sequence: 1,
    currency: "BRL",
    outcome: "DEAL_OUTCOME_OPEN",
  });
  // A probability sent along wins over that of the stage, 55 instead of 70, and the sequence goes
  // on from 1 to 2.
  expect(await create("Outra", { pipelineId: "vendas", stageId: "proposta", probability: 55 })).toMatchObject({
    title: "Outra",
    type: "MESSAGE_TYPE_DEAL",
    status: "STATUS_OPEN",
    dealData: { probability: 55, sequence: 2 },
  });
  // A title of blanks counts as missing. The refused deal leaves no record, so the list below
  // still has two.
  await expect(create(" ")).rejects.toThrow("título");
  expect(await list({ stageId: "proposta" })).toMatchObject([{ title: "Outra" }]);
  expect(await list({ outcome: 0 })).toHaveLength(2);
});

/** A user with all permissions. */
function chief(name: string): Context {
  // Makes a further user in the same store, so that several people can work on the same deal. The
  // group is created only by the first call, as its id is fixed.
  const groups = ana.records(UserGroupSchema);
  if (!groups.find("chefia")) groups.create({ name: "Chefia", administrator: true }, "chefia");
  const orgs = { loja: { groupId: "chefia", status: "USER_STATUS_ACTIVE" as const } };
  return new Context(ana.store, { orgId: "loja", user: new Context(ana.store).users.create({ name, orgs }) });
}

it("is won once and becomes one order, whichever of two sellers was quicker", async () => {
  const { id } = await create("Padaria");
  const [eva, rui] = ["Eva", "Rui"].map(chief);
  // Runs a route as another user. The async wrapper turns an error thrown at once into a rejection
  // too, so that outcome can give either "done" or the text of the refusal.
  const as = async (who: Context, path: string, body: object) => {
    const { route, parameters } = findRoute("POST", `/crm/deals/${id}/${path}`)!;
    return outcome((async () => route.run(body as JsonObject, parameters, who))());
  };
  const won = { outcome: "DEAL_OUTCOME_CONCLUDED", closeNotes: "Assinou" };
  // Closing again as the same person is harmless, as after an answer that got lost. Another person
  // must learn that the deal was already won, and by whom.
  expect([await as(eva!, "close", won), await as(eva!, "close", won), await as(rui!, "close", won)]).toEqual([
    "done",
    "done",
    expect.stringMatching(/^DONE_BY_OTHER: .* ganha por Eva/),
  ]);
  const order = { tipo: "ped" };
  expect([await as(eva!, "convert", order), await as(rui!, "convert", order)]).toEqual([
    "done",
    expect.stringMatching(/^DONE_BY_OTHER: Pedido Nº 1 já foi criado para esta oportunidade por Eva/),
  ]);
  // Paid at once, it would no longer show among the open ones.
  const sold = ana.records(PedidoSchema);
  // Sends the whole order back with a changed situacao. There is just one order in the store, so
  // first finds it without a condition.
  const close = (situacao: string) => sold.update(sold.first({})!.id!, { ...sold.first({}), situacao });
  close("FECHADO");
  expect(await as(rui!, "convert", order)).toMatch(/^DEAL_SOLD: Pedido Nº 1 já foi criado/);
  // A cancelled order no longer stands in the way, so the deal can be converted once more.
  close("CANCELADO");
  expect(await as(rui!, "convert", order)).toBe("done");
});

it("sells nothing to its former customer, and keeps the people that it needs", async () => {
  ana = chief("Eva");
  const people = ana.records(PersonSchema);
  // The name is also used as the id, which lets the deal and the paths below refer to people by
  // name.
  for (const name of ["Bia", "Davi"]) people.create({ name }, name);
  const { id } = await create("Padaria", { personId: "Bia" });
  const convert = () => outcome(call("POST", `/crm/deals/${id}/convert`, { tipo: "ped" }));
  expect([await convert(), await convert()]).toEqual(["done", "done"]);
  // The mask limits the change to the customer. Its path is written in snake case here, and in
  // camel case in the test about handing on activities; both have to work.
  await call("PUT", `/crm/deals/${id}`, {
    deal: { dealData: { personId: "Davi" } },
    updateMask: { paths: ["deal_data.person_id"] },
  });
  // The existing order is in Bia's name and the deal now belongs to Davi, so repeating the
  // conversion may not simply answer with the old order.
  expect(await convert()).toMatch(/^DEAL_MOVED_ON: Pedido Nº 1 .* em nome de Bia/);
  const remove = (name: string) => outcome(call("DELETE", `/pessoas/${name}`));
  // Davi is held by the open deal. Bia can go, as the deal has moved on from her, even though the
  // order was made in her name.
  expect([await remove("Davi"), await remove("Bia")]).toEqual([
    expect.stringContaining('a oportunidade aberta "Padaria"'),
    "done",
  ]);
});

it("keeps what one person writes while another moves and wins the deal", async () => {
  const { id, dealData } = await create("Padaria", { amount: 8000 });
  await call("POST", `/crm/deals/${id}/move`, { stageId: "proposta" });
  await call("POST", `/crm/deals/${id}/close`, {
    outcome: "DEAL_OUTCOME_CONCLUDED",
    closeNotes: "Assinou",
    closeDate: "2026-12-01T12:00:00Z",
  });
  // The form was opened before, and sends all it has.
  await call("PUT", `/crm/deals/${id}`, {
    deal: { title: "Padaria", content: "Quer entrega às 6h", dealData },
    updateMask: { paths: ["content"] },
  });
  const { deal } = await call("GET", `/crm/deals/${id}`);
  // The closing notes have become an interaction signed by the user who closed the deal, and the
  // closing date sent along is kept as resolvedAt in place of the current time.
  expect(deal).toMatchObject({
    content: "Quer entrega às 6h",
    status: "STATUS_CLOSED",
    resolvedAt: "2026-12-01T12:00:00.000Z",
    interactions: [{ content: "Assinou", authorName: "Ana" }],
  });
  // Winning leaves the stage and its probability as they were: the deal stays in proposta with 70.
  expect(deal.dealData).toMatchObject({
    outcome: "DEAL_OUTCOME_CONCLUDED",
    stageId: "proposta",
    probability: 70,
    amount: 8000,
  });
  // Not even a form that sends the whole record opens it again.
  await call("PUT", `/crm/deals/${id}`, {
    deal: { title: "Padaria", dealData: { ...dealData, ...deal.dealData, outcome: "DEAL_OUTCOME_OPEN" } },
  });
  // Without a mask the whole record counts as sent, yet status and outcome change only through the
  // close and reopen routes, and the interaction that the form left out is kept.
  expect((await call("GET", `/crm/deals/${id}`)).deal).toMatchObject({
    status: "STATUS_CLOSED",
    dealData: { outcome: "DEAL_OUTCOME_CONCLUDED" },
    interactions: [{ content: "Assinou" }],
  });
  // A closed deal cannot be moved either; the message tells the user to reopen it first.
  await expect(call("POST", `/crm/deals/${id}/move`, { stageId: "contato" })).rejects.toThrow("Reabra");
});

it("asks why a deal was lost, and takes it up again", async () => {
  const { id } = await create("Bar");
  // Called without an argument it sends an empty reason, which is refused like a missing one.
  const close = (lossReasonId = "") =>
    call("POST", `/crm/deals/${id}/close`, { outcome: "DEAL_OUTCOME_LOST", lossReasonId });
  await expect(close()).rejects.toThrow("motivo");
  // Only the id of the reason is sent; its name is looked up in the funnel and stored in the deal.
  expect((await close("preco")).deal.dealData).toMatchObject({ outcome: "DEAL_OUTCOME_LOST", lossReasonName: "Preço" });
  // The first answer was lost.
  await close("preco");
  // Reopening also empties the loss reason, so that an open deal does not carry the answer from
  // its earlier end.
  expect((await call("POST", `/crm/deals/${id}/reopen`)).deal).toMatchObject({
    status: "STATUS_OPEN",
    dealData: { outcome: "DEAL_OUTCOME_OPEN", lossReasonId: "" },
  });
});

it("lets no stage go while deals stand in it, and gives them its new name", async () => {
  const { id } = await create("Bar");
  const update = (pipeline: PipelineJson) =>
    call("PUT", "/crm/pipelines/vendas", { pipeline: { name: "Vendas", ...pipeline } });
  // Dropping the first stage would leave the deal in a stage that no longer exists. The message
  // names the stage and counts the open deals in it.
  await expect(update({ stages: stages.slice(1) })).rejects.toThrow('"Contato" tem 1 oportunidade aberta');
  await expect(call("DELETE", "/crm/pipelines/vendas")).rejects.toThrow("1 oportunidade aberta");
  // Renames the stage under the same id and drops fechamento in the same request, which is allowed
  // because no deal stands there.
  await update({ stages: [{ ...stages[0], name: "Primeiro contato" }, stages[1]] });
  // Deals carry a copy of the stage name, so a renamed stage has to be written into them as well.
  const stage = async () => (await call("GET", `/crm/deals/${id}`)).deal.dealData!.stageName;
  expect(await stage()).toBe("Primeiro contato");
  // A restored deal gets a stage in which people see it.
  await call("DELETE", `/crm/deals/${id}`);
  // A deal in the bin does not hold its stage, so contato can go now. On its return the deal finds
  // only proposta left.
  await update({ stages: [stages[1]] });
  ana.records(MessageSchema).restore(id!);
  expect(await stage()).toBe("Proposta");
});

it("lets no stage go that an active automation needs", async () => {
  const automations = ana.records(PipelineAutomationSchema);
  // The target stage is inside a JSON string, under stage_id, so the check has to look into the
  // configuration and not just at the stageId of the rule.
  const move = { type: "move_stage", configuration: JSON.stringify({ stage_id: "fechamento" }) };
  const rules = [{ id: "1", stageId: "contato", actions: [move] }];
  const { id = "" } = automations.create({ name: "Passa adiante", pipelineId: "vendas", status: "active", rules });
  // Takes the ids of the stages that stay; the others are dropped from the funnel.
  const keep = (...kept: string[]) => {
    const pipeline = { name: "Vendas", stages: stages.filter((stage) => kept.includes(stage.id)) };
    return outcome(call("PUT", "/crm/pipelines/vendas", { pipeline, updateMask: { paths: ["stages"] } }));
  };
  // The first call drops contato, where the rule starts, and the second drops fechamento, where
  // its action leads. Both refusals name the automation.
  expect([await keep("proposta", "fechamento"), await keep("contato", "proposta")]).toEqual([
    expect.stringContaining("Passa adiante"),
    expect.stringContaining("Passa adiante"),
  ]);
  // Nothing in the automation refers to proposta, so it may go.
  expect(await keep("contato", "fechamento")).toBe("done");
  // Once paused, the automation no longer holds its stages, and fechamento can be dropped too.
  automations.update(id, { ...automations.get(id), status: "paused" });
  expect(await keep("contato")).toBe("done");
});

it("hands on what is left to do when a deal gets another seller or customer", async () => {
  const people = ana.records(PersonSchema);
  for (const name of ["Rui", "Eva", "Bia", "Leo"]) people.create({ name }, name);
  const { id: dealId } = await create("Bar", { personId: "Bia", responsibleId: "Rui" });
  const add = async (activity: ActivityJson) =>
    (await call<{ activity: ActivityJson }>("POST", "/crm/activities", { activity: { dealId, ...activity } })).activity;
  // Three cases: one that takes over Rui from the deal, one given to somebody else on purpose, and
  // one already done.
  const made = [
    await add({ title: "Ligar" }),
    await add({ title: "Medir", responsibleId: "Leo" }),
    await add({ title: "Visitou", completedAt: "2026-01-01T12:00:00Z" }),
  ];
  await call("PUT", `/crm/deals/${dealId}`, {
    deal: { dealData: { responsibleId: "Eva", personId: "Leo" } },
    updateMask: { paths: ["dealData.responsibleId", "dealData.personId"] },
  });
  const now = made.map(({ id = "" }) => ana.records(ActivitySchema).get(id));
  // What is open follows the deal to the new customer, but changes hands only if it was with the
  // former seller, so "Medir" stays with Leo. What is done keeps Rui and Bia, as a record of how
  // it was.
  expect(now.map(({ responsibleName, personId }) => [responsibleName, personId])).toEqual([
    ["Eva", "Leo"],
    ["Leo", "Leo"],
    ["Rui", "Bia"],
  ]);
});

it("takes a funnel without stages, and gives those without a name the one that the form shows", async () => {
  const make = async (pipeline: PipelineJson) =>
    (await call<{ pipeline: PipelineJson }>("POST", "/crm/pipelines", { pipeline })).pipeline;
  // An empty list may be absent from the answer, so both forms count as no stages.
  expect((await make({ name: "A vazio" })).stages ?? []).toEqual([]);
  // A missing or blank name is filled in by position, counted from 1: the second stage becomes
  // "Etapa 2" and the first reason "Motivo 1".
  expect(await make({ name: "Dois", stages: [{ name: "Contato" }, { name: " " }], lossReasons: [{}] })).toMatchObject({
    stages: [{ name: "Contato" }, { name: "Etapa 2" }],
    lossReasons: [{ name: "Motivo 1" }],
  });
  // New deals go where there is a stage for them.
  expect((await create("Loja nova")).dealData).toMatchObject({ pipelineName: expect.not.stringContaining("vazio") });
});

it("lists what is still to do first, with the customer of its deal", async () => {
  const { id: dealId } = await create("Bar", { personId: "bia", personName: "Bia" });
  const add = (activity: ActivityJson) => call("POST", "/crm/activities", { activity: { dealId, ...activity } });
  // This one has the earliest due date but is done, so it must still come after the open ones.
  await add({
    title: "Ligou",
    dueAt: "2026-01-01T12:00:00Z",
    completedAt: "2026-01-01T12:00:00Z",
    type: "ACTIVITY_TYPE_CALL",
  });
  await add({ title: "Visitar", dueAt: "2026-12-30T12:00:00Z" });
  // Added after "Visitar" but due a day earlier, which shows that the order follows the due date
  // and not the creation.
  await add({ title: "Enviar", dueAt: "2026-12-29T12:00:00Z" });
  const { activityList } = await call<{ activityList: ActivityJson[] }>("POST", "/crm/activities/list", {
    filter: { limit: 500 },
  });
  expect(activityList.map(({ title }) => title)).toEqual(["Enviar", "Visitar", "Ligou"]);
  // The customer comes from the deal, and an activity made without a type is a task.
  expect(activityList[0]).toMatchObject({ dealLabel: "Bar", personId: "bia", type: "ACTIVITY_TYPE_TASK" });
  // Only "Visitar" is due on or after 30 December; the other two fall before the limit.
  expect(
    (await call<{ activityList: ActivityJson[] }>("POST", "/crm/activities/list", { dueAtGte: "2026-12-30T00:00:00Z" }))
      .activityList,
  ).toHaveLength(1);
});
