import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, describe, expect, it, vi } from "vitest";
import type { GetSettingsResponseJson, ListInboxResponseJson } from "#schema/notification/notification_pb.js";
import { UserSchema } from "#schema/user/user_pb.js";
import { Context } from "../../core/context.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { defineEvent, notify, notifyKeeper } from "../../core/notifications.ts";
import { publicWeb } from "../../core/publicWeb.ts";
import { everyDay, workOfDay, workOfMorning } from "../../core/starting.ts";
import { Store } from "../../core/store.ts";
import "./notification.rules.ts";

const folder = mkdtempSync(join(tmpdir(), "orbiva-notices-"));
const stores: Store[] = [];
const { findRoute } = await import("../../core/routes.ts");
const lowStock = defineEvent({
  key: "estoque.minimo",
  name: "Estoque baixo",
  description: "",
  group: "estoque",
  hasGroups: true,
});

let store: Store;
let ana: Context, bia: Context, system: Context;

async function call<T = JsonObject>(context: Context, verb: string, path: string, body: object = {}): Promise<T> {
  const { route, parameters } = findRoute(verb, path)!;
  return (await route.run(body as JsonObject, parameters, context)) as T;
}

const inbox = (context: Context, query = {}) =>
  call<ListInboxResponseJson>(context, "POST", "/notifications/inbox", query);
const titles = async (context: Context, query = {}) =>
  (await inbox(context, query)).notifications!.map(({ title }) => title);

beforeEach(() => {
  store = new Store(join(folder, String(stores.length)));
  stores.push(store);
  system = new Context(store, { orgId: "loja" });
  const add = (
    id: string,
    groupId: string,
    status: "USER_STATUS_ACTIVE" | "USER_STATUS_BLOCKED" = "USER_STATUS_ACTIVE",
  ) =>
    new Context(store, {
      orgId: "loja",
      user: system
        .records(UserSchema, "")
        .create({ name: id, email: `${id}@loja.test`, orgs: { loja: { orgId: "loja", groupId, status } } }, id),
    });
  ana = add("ana", "caixas");
  bia = add("bia", "gerentes");
  add("caio", "caixas", "USER_STATUS_BLOCKED");
});

afterAll(() => {
  for (const open of stores) open.close();
  rmSync(folder, { recursive: true });
});

describe("inbox", () => {
  it("shows unread notices first, finds them, and keeps archived ones apart", async () => {
    for (const title of ["Açúcar acabando", "Café acabando", "Leite vencido"])
      notify(system, { event: lowStock, title }, ["ana"]);
    const { notifications, unreadCount, categories } = await inbox(ana);
    expect([unreadCount, categories]).toEqual([3, [{ category: "estoque", count: 3 }]]);

    const idOf = (title: string) => notifications!.find((notice) => notice.title === title)!.id;
    expect(await call(ana, "POST", "/notifications/read", { ids: [idOf("Leite vencido")] })).toEqual({
      unreadCount: 2,
    });
    await call(ana, "POST", "/notifications/archive", { ids: [idOf("Café acabando")] });
    expect(await titles(ana)).toEqual(["Açúcar acabando", "Leite vencido"]);
    expect(await titles(ana, { includeArchived: true, search: "CAFE" })).toEqual(["Café acabando"]);
    expect(await titles(ana, { category: "vendas" })).toEqual([]);
    expect(await inbox(ana, { pageSize: 1 })).toMatchObject({ total: 2, notifications: [{}] });

    await call(ana, "POST", "/notifications/read-all", { category: "vendas" });
    expect(await titles(ana, { unreadOnly: true })).toEqual(["Açúcar acabando"]);
    await call(ana, "POST", "/notifications/read-all");
    expect(await titles(ana, { unreadOnly: true })).toEqual([]);
  });

  it("belongs to its user and company alone", async () => {
    notify(system, { event: lowStock, title: "Só da Ana" }, ["ana"]);
    const { id } = (await inbox(ana)).notifications![0];
    await call(bia, "POST", "/notifications/archive", { ids: [id] });
    expect(await titles(ana)).toEqual(["Só da Ana"]);
    expect(await titles(bia)).toEqual([]);
    expect(await titles(new Context(store, { ...ana.caller, orgId: "filial" }))).toEqual([]);
  });
});

it("reaches one who may act: the first who is there, else all who may, also where the chosen group is empty", async () => {
  const told = (...inTurn: string[]) => notifyKeeper(system, { event: lowStock, title: inTurn.join() }, ...inTurn);
  expect([told("caio", "bia", "ana"), told("bia", "ana"), told("caio", "gone")]).toEqual([1, 1, 2]);
  const groups = { channels: ["CHANNEL_INBOX"], groupIds: ["nobody-left"] };
  await call(bia, "POST", "/notifications/settings/org", { events: [{ key: lowStock, ...groups }] });
  expect(told("caio")).toBe(2);
  expect(await titles(ana)).toEqual(["caio", "caio,gone"]);
});

describe("settings", () => {
  const eventOf = async (context: Context) =>
    (await call<GetSettingsResponseJson>(context, "GET", "/notifications/settings")).events!.find(
      ({ key }) => key === lowStock,
    )!;

  it("decide who is told: the company first, then each user", async () => {
    expect(notify(system, { event: lowStock, title: "1" })).toBe(2);

    const channels = ["CHANNEL_INBOX", "CHANNEL_PUSH"];
    await call(bia, "POST", "/notifications/settings/org", {
      events: [{ key: lowStock, channels, groupIds: ["gerentes"] }, { key: "x" }],
    });
    expect(notify(system, { event: lowStock, title: "2" })).toBe(1);
    expect(await titles(ana)).toEqual(["1"]);
    expect(await eventOf(ana)).toMatchObject({ blocked: true, groupIds: ["gerentes"] });
    expect(await eventOf(bia)).toMatchObject({
      blocked: false,
      channels: ["CHANNEL_INBOX"],
      userChannels: ["CHANNEL_INBOX"],
    });

    await call(bia, "POST", "/notifications/settings/user", { events: [{ key: lowStock, userChannels: [] }] });
    expect(notify(system, { event: lowStock, title: "3" })).toBe(0);

    // The push that the company did not offer then was never refused.
    await call(bia, "POST", "/notifications/settings/org", {
      events: [{ key: lowStock, channels: ["CHANNEL_INBOX", "CHANNEL_WEB_PUSH"] }],
    });
    expect((await eventOf(bia)).userChannels).toEqual(["CHANNEL_WEB_PUSH"]);
  });
});

describe("notice to an audience", () => {
  const publish = (notification: object) => call(bia, "POST", "/notifications/publish", { notification });

  it("reaches the active users that the preview counted", async () => {
    const audience = { scope: "group", targetIds: ["caixas"] };
    expect(await call(bia, "POST", "/notifications/preview-audience", { audience })).toEqual({
      readers: 1,
      names: ["ana"],
    });
    expect(await publish({ title: " Inventário hoje ", body: "Às 18h", audience })).toEqual({ readers: 1 });
    expect((await inbox(ana)).notifications).toMatchObject([{ title: "Inventário hoje", category: "comunicado" }]);
    expect(await titles(bia)).toEqual([]);
  });

  it.each([
    ["without a title", { title: " ", audience: { scope: "org" } }, "título"],
    ["without an audience", { title: "Aviso" }, "para quem"],
    ["that nobody would read", { title: "Aviso", audience: { scope: "user", targetIds: [] } }, "Ninguém"],
    [
      "that leads to another site",
      { title: "Aviso", actionUrl: "//golpe.test", audience: { scope: "org" } },
      "página do sistema",
    ],
  ])("is refused %s", async (_, notification, reason) => {
    await expect(publish(notification)).rejects.toThrow(reason);
  });
});

describe("devices", () => {
  const device = {
    kind: "CHANNEL_WEB_PUSH",
    endpoint: "https://push.example.net/1",
    p256dh: "BCVxsr7N_eNgVRqvHtD0zTZsEc6-VV-JvLexhqUzORcxaOzi6-AYWXvTBHm4bjyPjs7Vd8pZGH6SRpkNtoIAiw4",
    auth: "BTBZMqHH6r4Tts7J_aSIgg",
  };
  const register = (context: Context, changes = {}) =>
    call(context, "POST", "/notifications/devices", { device: { ...device, ...changes } });

  it("ring in the morning for what the night's work has to tell", async () => {
    const send = vi.spyOn(publicWeb, "post").mockResolvedValue({ status: 201, text: "" });
    system.orgs.create({ name: "Loja", status: "STATUS_ACTIVE" }, "loja");
    await register(ana);
    everyDay((context) => notify(context, { event: lowStock, title: "Da noite" }, ["ana"]));
    vi.useFakeTimers({ toFake: ["Date"], now: new Date("2027-04-01T00:01:00-03:00") });
    await workOfDay(store);
    expect([await titles(ana), send.mock.calls.length]).toEqual([["Da noite"], 0]);
    vi.setSystemTime(new Date("2027-04-01T08:00:00-03:00"));
    for (let minute = 0; minute < 2; minute++) await workOfMorning(store);
    vi.useRealTimers();
    expect(send).toHaveBeenCalledOnce();
    send.mockRestore();
  });

  it("ring for the user who signed in there last, until they are unregistered or gone", async () => {
    const send = vi.spyOn(publicWeb, "post").mockResolvedValue({ status: 201, text: "" });
    await register(ana);
    await register(bia);
    notify(system, { event: lowStock, title: "Para Ana" }, ["ana"]);
    expect(send).not.toHaveBeenCalled();
    notify(system, { event: lowStock, title: "Para Bia" }, ["bia"]);
    expect(send).toHaveBeenCalledOnce();

    send.mockResolvedValue({ status: 410, text: "" });
    notify(system, { event: lowStock, title: "Ao navegador que saiu" }, ["bia"]);
    await vi.waitFor(() => {
      send.mockClear();
      notify(system, { event: lowStock, title: "A ninguém" }, ["bia"]);
      expect(send).not.toHaveBeenCalled();
    });

    await register(bia);
    await call(new Context(store), "POST", "/notifications/devices/unregister", { endpoint: device.endpoint });
    notify(system, { event: lowStock, title: "Depois de desligar" }, ["bia"]);
    expect(send).not.toHaveBeenCalled();
    send.mockRestore();
  });

  it.each([
    ["an address in this network", { endpoint: "http://192.168.0.1/" }],
    ["a false key", { p256dh: "abc" }],
    ["a phone app", { kind: "CHANNEL_PUSH", token: "x" }],
  ])("are refused with %s", async (_, changes) => {
    await expect(register(ana, changes)).rejects.toThrow();
  });

  it("learn one lasting key", async () => {
    const config = () => call<{ vapidPublicKey: string }>(ana, "GET", "/notifications/push-config");
    const { vapidPublicKey } = await config();
    expect(Buffer.from(vapidPublicKey, "base64url")).toHaveLength(65);
    expect((await config()).vapidPublicKey).toBe(vapidPublicKey);
  });
});
