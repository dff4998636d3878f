/*
 * Checks that report plans reach the right customers once for each closed period, by calling the
 * routes directly on a store in a temporary folder. The tests share that store, and the proof of a
 * sending is the number of messages in it, which is never set back. The second test expects exact
 * totals that start from nothing, so it must run before the others that send. Where the hour
 * matters the clock is faked, and afterwards the real one returns.
 */
import "../../core/zone.ts";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, it, vi } from "vitest";
import { IntegrationSchema } from "#schema/integrations/integrations_pb.js";
import { MessageSchema } from "#schema/apps/message/message_pb.js";
import { OrgSchema } from "#schema/org/org_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import {
  ReportPlanSchema,
  type EnviaReportPlanResponseJson,
  type ReportPlanJson,
  type SimulaReportPlanResponseJson,
} from "#schema/reportplan/reportplan_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import { Context } from "../../core/context.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { startClock } from "../../core/starting.ts";
import { Store } from "../../core/store.ts";
import { followUp } from "../messages/shared/sending.ts";
import "../people/customerReport.rules.ts";
import "./reportPlan.rules.ts";

const folder = mkdtempSync(join(tmpdir(), "orbiva-plans-"));
const store = new Store(folder);
/**
 * By the time this runs, the static imports above have been carried out, among them the two files
 * of rules that are imported only for their effect.
 */
const { findRoute } = await import("../../core/routes.ts");
/**
 * The user's group is only named here; its record, which makes him an administrator, is stored
 * before the first test.
 */
const clerk = new Context(store, {
  user: { id: "u", name: "Ana", orgs: { loja: { groupId: "admin" } } },
  orgId: "loja",
});

/**
 * Finds the route as a request would and runs it without a server. A refusal arrives as a rejected
 * promise, so the tests can look at its message.
 */
async function call<T>(path: string, body: object, verb = "POST"): Promise<T> {
  const { route, parameters } = findRoute(verb, path)!;
  return (await route.run(body as JsonObject, parameters, clerk)) as T;
}
const sent = () => clerk.records(MessageSchema).list().length;

beforeAll(() => {
  store.put(OrgSchema.typeName, "", { id: "loja", data: { id: "loja", name: "Loja", status: "STATUS_ACTIVE" } });
  store.put(UserGroupSchema.typeName, "loja", { id: "admin", data: { id: "admin", administrator: true } });
  const people = clerk.records(PersonSchema);
  // Customers 0 to 116 have an e-mail address and the last three have no contact, which gives the
  // 117 messages and 3 without contact expected below.
  for (let number = 0; number < 120; number++) {
    const contacts = number < 117 ? [{ email: `c${number}@x.example`, phone: "" }] : [];
    people.create({ name: `Cliente ${number}`, tags: [{ value: "customer" }], contacts });
  }
  // Has an address but is no customer, so the totals must stay at 120.
  people.create({ name: "Fornecedor", tags: [{ value: "vendor" }], contacts: [{ email: "f@x.example" }] });
});
afterEach(() => void vi.useRealTimers());
afterAll(() => {
  store.close();
  rmSync(folder, { recursive: true });
});

/**
 * Names no channel, so it goes out by e-mail.
 */
const plan: ReportPlanJson = {
  name: "Cadastro",
  relatorio: "cliente_cadastro",
  periodicidade: "PERIODICIDADE_DIARIA",
  hora: 7,
};

it("a simulation counts everybody, names fifty and shows the first message", async () => {
  const answer = await call<SimulaReportPlanResponseJson>("/report-plans/simulate", { reportPlan: plan });
  // The total includes the three whom no message can reach. 120 is below the limit of 500 for one
  // run.
  expect(answer).toMatchObject({
    totalDestinatarios: 120,
    semContato: 3,
    limiteExcedido: false,
    assunto: "Seus dados em Loja",
  });
  expect([answer.destinatarios!.length, answer.conteudo]).toEqual([50, expect.stringContaining("c0@x.example")]);
  expect(
    (
      await call<SimulaReportPlanResponseJson>("/report-plans/simulate", {
        reportPlan: { ...plan, situacao: "SITUACAO_INATIVO" },
      })
    ).proximoEnvio,
  ).toBeUndefined();
});

it("sends each closed period once: by hand, by the clock, and again only when told to", async () => {
  // Noon on 22 December, so the last closed day is the 21st. setImmediate stays real, because the
  // runs below wait for it.
  vi.useFakeTimers({ now: new Date(2026, 11, 22, 12), toFake: ["Date", "setInterval", "clearInterval"] });
  const { reportPlan } = await call<{ reportPlan: ReportPlanJson }>("/report-plans", { reportPlan: plan });
  const at = `/report-plans/${reportPlan.id}/send`;
  expect(await call<EnviaReportPlanResponseJson>(at, {})).toEqual({
    enviados: 117,
    falhas: 0,
    semContato: 3,
    periodo: "21/12/2026",
    resultado: "117 mensagens enviadas, 3 clientes sem contato",
  });
  await expect(call(at, {})).rejects.toThrow("já foi enviado");
  expect(sent()).toBe(117);
  // Forced, the same period goes out again, and 117 more messages make 234.
  await call(at, { forcar: true });
  expect(sent()).toBe(234);

  // Days past the end of December roll over: 32 is 1 January and 63 is 1 February. On the 23rd at
  // six, the last due time is still the 22nd at seven, before the plan was made at noon, so
  // nothing goes out. At seven the 22nd is sent, and 234 becomes 351.
  const run = async (day: number, hour: number) => {
    vi.setSystemTime(new Date(2026, 11, day, hour));
    // A start of the gateway, with its first look at the clock.
    startClock(store)();
    // Lets the work that the clock has started finish before the messages are counted.
    await new Promise((resolve) => setImmediate(resolve));
    return sent();
  };
  // Due at seven; the one of the 24th is missed and goes out once, with the last closed day.
  expect([await run(23, 6), await run(23, 7), await run(23, 8), await run(25, 9), await run(25, 10)]).toEqual([
    234, 351, 351, 468, 468,
  ]);
  // From now on by months: that its last days went out one by one does not hold December back.
  const monthly = { ...reportPlan, periodicidade: "PERIODICIDADE_MENSAL", diaDoMes: 1 };
  // The change of kind clears the last period sent. Otherwise a day late in December would count
  // as later than the month's first day, and December would be skipped.
  await call(`/report-plans/${reportPlan.id}`, { reportPlan: monthly }, "PUT");
  // On the 26th the last due time, 1 December, lies before the change. On 1 January December goes
  // out, 468 + 117 = 585, and an hour later nothing more.
  expect([await run(26, 9), await run(32, 8), await run(32, 9)]).toEqual([468, 585, 585]);

  // What the clock could not send has not gone out: by hand it does, without a question.
  const plans = clerk.records(ReportPlanSchema);
  // Written straight to the records, since the route would refuse a plan whose report does not
  // exist.
  plans.update(reportPlan.id!, { ...plans.get(reportPlan.id!), relatorio: "gone" });
  // The run at eight fails and moves the plan's start to that hour. Seven o'clock now lies before
  // it, so the run at nine does not try again.
  expect([await run(63, 8), await run(63, 9)]).toEqual([585, 585]);
  plans.update(reportPlan.id!, { ...plans.get(reportPlan.id!), relatorio: plan.relatorio });
  // The clock still holds back, but the last period sent is December, so January goes out by hand
  // without being forced.
  expect([await run(63, 10), (await call<EnviaReportPlanResponseJson>(at, {})).enviados]).toEqual([585, 117]);
});

it("reaches all of a plan's customers or none, each where he gets his bills", async () => {
  const people = clerk.records(PersonSchema);
  // The address for bills stands second on purpose: taking simply the first contact would fail the
  // test.
  const contacts = [{ email: "dono@x.example" }, { email: "contas@x.example", receivesBilling: true }];
  people.create({ name: "Padaria", tags: [{ value: "customer" }], contacts });
  people.create({ name: "Bar", tags: [{ value: "customer" }], contacts: [{ phone: "31999990000" }] });
  const filtro = { conditions: [{ fieldName: "name", operator: "IN" as const, value: "Padaria,Bar" }] };
  const both: ReportPlanJson = { ...plan, filtro, canais: ["CANAL_EMAIL", "CANAL_WHATSAPP"] };
  const { reportPlan } = await call<{ reportPlan: ReportPlanJson }>("/report-plans", { reportPlan: both });
  const at = `/report-plans/${reportPlan.id}`;
  const before = sent();
  // No account for WhatsApp is connected.
  await expect(call(`${at}/send`, {})).rejects.toThrow("WhatsApp");
  const official = {
    name: "Oficial",
    channel: "CHANNEL_WHATSAPP_OFFICIAL",
    status: "INTEGRATION_STATUS_CONNECTED",
  } as const;
  clerk.records(IntegrationSchema).create(official);
  // The customer with an e-mail address gets nothing either: one message that cannot leave holds
  // back the whole run.
  await expect(call(`${at}/send`, {})).rejects.toThrow("aprovados pela Meta");
  expect(sent()).toBe(before);
  await call(at, { reportPlan: { ...reportPlan, canais: ["CANAL_EMAIL"] } }, "PUT");
  // The refused tries marked no period as sent, so this one need not be forced. The bakery gets
  // its mail, and the bar, which has only a phone, counts as without contact.
  expect(await call(`${at}/send`, {})).toMatchObject({ enviados: 1, semContato: 1 });
  const addresses = () =>
    clerk
      .records(MessageSchema)
      .list()
      .flatMap(({ participantIds = [] }) => participantIds);
  expect(addresses()).toContain("contas@x.example");
  expect(addresses()).not.toContain("dono@x.example");
});

it("a plan that was switched off sends no report that still waits for its turn by WhatsApp", async () => {
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(2027, 3, 5, 10) });
  const zap = { name: "zap", channel: "CHANNEL_WHATSAPP", status: "INTEGRATION_STATUS_CONNECTED" } as const;
  clerk.records(IntegrationSchema).create(zap);
  // Two customers with one name, so that a single filter finds both and one message has to wait
  // for its turn.
  for (const phone of ["31988887771", "31988887772"])
    clerk.records(PersonSchema).create({ name: "Feira", tags: [{ value: "customer" }], contacts: [{ phone }] });
  const filtro = { conditions: [{ fieldName: "name", value: "Feira" }] };
  const wrong: ReportPlanJson = { ...plan, filtro, canais: ["CANAL_WHATSAPP"] };
  const { reportPlan } = await call<{ reportPlan: ReportPlanJson }>("/report-plans", { reportPlan: wrong });
  const at = `/report-plans/${reportPlan.id}`;
  await call(`${at}/send`, {});
  // The mask limits the change to the status, so the other fields of the plan stay as they are.
  await call(at, { reportPlan: { situacao: "SITUACAO_INATIVO" }, updateMask: { paths: ["situacao"] } }, "PUT");
  // Two hours later, so that the waiting message has its turn and the plan is looked at again
  // before it leaves.
  vi.setSystemTime(new Date(2027, 3, 5, 12));
  followUp(clerk);
  const made = clerk.records(MessageSchema).list({ match: { channel: "CHANNEL_WHATSAPP" } });
  // One message fails because the plan is off by then, while the other keeps its status. Sorted,
  // because it does not matter which of the two customers came first.
  expect(made.map(({ status }) => status).toSorted()).toEqual(["STATUS_FAILED", "STATUS_PENDING"]);
});
