/** What honest colleagues do each day can't be forbidden: whoever gains by it unseen is told of, once a day. */
import { afterAll, beforeAll, expect, it } from "vitest";
import { type MessageJson, MessageSchema } from "#schema/apps/message/message_pb.js";
import { memberOf } from "./core/access/companies.ts";
import type { Context } from "./core/context.ts";
import { inboxOf } from "./core/notifications.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "./core/testCompanies.ts";

let shop: TestCompanies;
let boss: Context;

function hire(name: string, group: "sales" | "cashier" = "sales"): Context {
  const id = name.toLowerCase();
  const user = { name, email: `${id}@x.example`, username: id, defaultOrgId: "loja" };
  shop.system.users.create({ ...user, orgs: { loja: memberOf("loja", group) } }, id);
  return shop.as(id);
}

beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  boss = shop.as("loja.admin");
});
afterAll(() => shop.close());

const post = <T>(context: Context, path: string, body: object, verb = "POST") =>
  shop.call<T>(context, verb, path, body);
const toldOf = (name: string, reader = "loja.admin") =>
  inboxOf(boss, reader).flatMap(({ title = "" }) => (title.includes(name) ? [title] : []));

it("whoever writes to many customers needs no campaign for it, but is told of, and writes in his own name", async () => {
  const bruno = hire("Bruno");
  const mail = (number: number, more: MessageJson = {}): MessageJson => ({
    channel: "CHANNEL_EMAIL",
    participantIds: [`c${number}@x.example`],
    title: "Nova chave Pix",
    ...more,
  });
  const write = (messages: MessageJson[]) => outcome(post(bruno, "/messages/send", { messages }));
  const mails = Array.from({ length: 100 }, (_, number) => mail(number));
  for (const forged of [{ customFields: { senderName: "Financeiro" } }, { type: "MESSAGE_TYPE_CAMPAIGN" } as const]) {
    expect(await write([mail(1, forged)])).toMatch("PERMISSION_DENIED");
    expect(await outcome(post(bruno, "/messages", { message: mail(1, forged) }))).toMatch("PERMISSION_DENIED");
  }
  for (let round = 0; round < 3; round++) expect(await write(mails.slice(0, 49))).toBe("done");
  expect(toldOf("Bruno")).toEqual([]);
  await write(mails);
  await write([mail(100)]);
  expect(toldOf("Bruno")).toEqual(["Bruno escreveu a 101 contatos hoje"]);
});

it("a new message brings no notes of others, and was read by nobody", async () => {
  const interactions = [{ authorId: "loja.admin", authorName: "loja.admin", content: "Autorizo 50 %" }];
  const message: MessageJson = { title: "Desconto", status: "STATUS_READ", interactions };
  const { message: stored } = await post<{ message: MessageJson }>(hire("Vera"), "/messages", { message });
  await post(boss, "/messages", { id: stored.id, message: { ...stored, interactions } }, "PUT");
  const { interactions: notes = [], status } = boss.records(MessageSchema).get(stored.id!);

  expect([notes, status]).toEqual([[], "STATUS_UNSPECIFIED"]);
});
