/*
 * Checks the support center's registers and how they steer routing: operators and departments,
 * channels, automatic replies and the default chat. Before each test a new set of companies is
 * made, with Camila as administrator and operator of "loja"; the tests reach it through the shared
 * companies, camila and system. Setup mostly writes records directly in her context, while what is
 * tested goes through the service paths with call, or through receive for a customer's message.
 * Afterwards the console check, the companies and the clock are put back.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { AutoReplySchema } from "#schema/supportcenter/autoreply/autoreply_pb.js";
import { SupportChannelSchema } from "#schema/supportcenter/channel/channel_pb.js";
import { DepartmentSchema, type DepartmentJson } from "#schema/supportcenter/department/department_pb.js";
import { OperatorSchema, type OperatorJson } from "#schema/supportcenter/operator/operator_pb.js";
import { WidgetConfigSchema, type WidgetConfigJson } from "#schema/supportcenter/widget/widget_pb.js";
import { memberOf } from "../../core/access/companies.ts";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { receive } from "./inbound.ts";
import { consoles } from "./presence.ts";

let companies: TestCompanies;
let camila: Context;
let system: Context;
/**
 * Kept because beforeEach overwrites it on the consoles object that routing.ts uses too.
 */
const isOpen = consoles.isOpen;

beforeEach(async () => {
  // With a console open for everybody, ring returns before it would send a notification.
  consoles.isOpen = () => true;
  companies = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  system = companies.system;
  const orgs = { loja: memberOf("loja", "admin") };
  system.users.create(
    { name: "Camila", email: "camila@x.example", username: "camila", defaultOrgId: "loja", orgs },
    "camila",
  );
  camila = companies.as("camila", "loja");
  // The userId must be that of the user above: activeOperators keeps only operators who are also
  // members of the company.
  camila.records(OperatorSchema).create({ userId: "camila", name: "Camila" }, "op-camila");
});
afterEach(() => {
  consoles.isOpen = isOpen;
  companies.close();
  vi.useRealTimers();
});

/**
 * Reads camila at the time of the call, so it uses the context of the current test.
 */
const call = <T>(method: string, path: string, body = {}) =>
  companies.call<T>(camila, method, `/supportcenter/${path}`, body);
const department = async () =>
  (await call<{ departmentList: DepartmentJson[] }>("POST", "departments/list")).departmentList[0];
const operator = async () => (await call<{ operatorList: OperatorJson[] }>("POST", "operators/list")).operatorList[0];

it("lets an operator be put into a department and taken out of it on either side", async () => {
  camila.records(DepartmentSchema).create({ name: "Vendas", operatorIds: ["op-camila", "gone"] }, "vendas");
  expect(await operator()).toMatchObject({ departmentIds: ["vendas"] });
  // toMatchObject compares the length of arrays too, so this also proves that the unknown id
  // "gone" is left out.
  expect(await department()).toMatchObject({ operatorIds: ["op-camila"] });

  await call("PUT", "operators/op-camila", { operator: { ...(await operator()), departmentIds: [] } });
  expect((await department()).operatorIds ?? []).toEqual([]);
  await call("PUT", "operators/op-camila", { operator: { ...(await operator()), departmentIds: ["vendas"] } });
  expect(await department()).toMatchObject({ operatorIds: ["op-camila"] });

  await call("PUT", "departments/vendas", { department: { ...(await department()), operatorIds: [] } });
  expect((await operator()).departmentIds ?? []).toEqual([]);
});

it("rings for the others once nobody whom the channel names still answers", async () => {
  // No active operator has the id "gone", so concerned finds nobody for the channel and falls back
  // to all active operators, here Camila.
  camila
    .records(SupportChannelSchema)
    .create({ name: "Balcão", type: "CHANNEL_WHATSAPP", operatorIds: ["gone"] }, "zap");
  await call("POST", "operators/presence", { available: true, screenId: "s" });
  const { case: item } = receive(camila, { channelId: "zap", address: "31991110001", name: "Rita", content: "Oi" });
  expect(item).toMatchObject({ ringOperatorId: "camila" });
});

it("offers nobody who has left the company, and rings for the others of his channel", async () => {
  const orgs = { loja: { ...memberOf("loja", "admin"), status: "USER_STATUS_INACTIVE" as const } };
  system.users.create({ name: "Bruno", email: "b@x.example", username: "bruno", defaultOrgId: "loja", orgs }, "bruno");
  // The operator record itself is not switched off; only the inactive membership may keep Bruno
  // out.
  camila.records(OperatorSchema).create({ userId: "bruno", name: "Bruno" }, "op-bruno");
  camila
    .records(SupportChannelSchema)
    .create({ name: "B", type: "CHANNEL_WHATSAPP", operatorIds: ["op-bruno"] }, "zap");
  const { operatorList } = await call<{ operatorList: OperatorJson[] }>("POST", "operators/list", { onlyActive: true });
  expect(operatorList.map(({ name }) => name)).toEqual(["Camila"]);
  await call("POST", "operators/presence", { available: true, screenId: "s" });
  const { case: item } = receive(camila, { channelId: "zap", address: "31991110001", name: "Rita", content: "Oi" });
  expect(item).toMatchObject({ ringOperatorId: "camila" });
});

it("what comes out of the bin takes nothing from what has its place by now", async () => {
  const [departments, channels] = [camila.records(DepartmentSchema), camila.records(SupportChannelSchema)];
  const channel = { type: "CHANNEL_WHATSAPP", integrationId: "zap", active: true } as const;
  departments.create({ name: "Antes", isDefault: true }, "antes");
  channels.create({ ...channel, name: "Antes" }, "antes");
  departments.hide("antes");
  channels.hide("antes");
  // Takes the place of the default while "Antes" is in the bin; the channel below does the same
  // with the integration.
  departments.create({ name: "Agora", isDefault: true }, "agora");
  channels.create({ ...channel, name: "Agora" }, "agora");
  departments.restore("antes");
  expect(departments.list({ match: { isDefault: true } })).toMatchObject([{ name: "Agora" }]);
  // A department can come back without being the default, but two active channels cannot share an
  // integration, so this restore is refused.
  expect(() => channels.restore("antes")).toThrow('já é do canal "Agora"');
});

it("keeps an automatic reply that a channel sends", async () => {
  camila.records(AutoReplySchema).create({ name: "Noite", message: "Abrimos às 8h." }, "noite");
  const channels = camila.records(SupportChannelSchema);
  const autoReply = { enabled: true, autoReplyId: "noite" };
  const channel = channels.create({ name: "Balcão", type: "CHANNEL_WHATSAPP", autoReply }, "zap");
  expect(await outcome(call("DELETE", "autoreplies/noite"))).toContain("Balcão");
  // Once the channel no longer names the reply, nothing holds it and the deletion goes through.
  channels.update("zap", { ...channel, autoReply: { enabled: false } });
  expect(await outcome(call("DELETE", "autoreplies/noite"))).toBe("done");
});

it("writes the default chat over no other one, and keeps what a colleague has changed in it", async () => {
  // Only Date is faked, so that real timers still run while the test moves the clock.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() });
  const save = async (widgetConfig: WidgetConfigJson) =>
    (await call<{ widgetConfig: WidgetConfigJson }>("PUT", "widgets/default", { widgetConfig })).widgetConfig;
  const first = await save({ name: "Site" });
  // Both had opened the page before there was any.
  const second = await save({ name: "Blog" });
  expect([first.isDefault, second.isDefault ?? false, first.id === second.id]).toEqual([true, false, false]);

  vi.setSystemTime(Date.now() + 1000);
  await call("PUT", `widgets/${first.id}`, { widgetConfig: { ...first, title: "Fale conosco" } });
  // The copy in first is older than the colleague's change and has no title. Saving it must add
  // the greeting without wiping "Fale conosco".
  expect(await save({ ...first, greeting: "Oi!" })).toMatchObject({ title: "Fale conosco", greeting: "Oi!" });

  await call("DELETE", `widgets/${first.id}`);
  // Saving a deleted chat must fail, and must not land on the one that is left.
  expect(await outcome(save(first))).not.toBe("done");
  expect(camila.records(WidgetConfigSchema).get(second.id!).name).toBe("Blog");
});
