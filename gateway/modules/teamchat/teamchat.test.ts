/*
 * Tests the team chat through its API, with a company of its own for each test. The setup creates
 * three users, ana, bia and caio, and the helpers send requests as one of them, so a test reads as
 * a conversation between people. No realtime connection is opened here, so the recipients count as
 * offline and get notices, which some tests check in the inbox.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type {
  ListConversationsResponseJson,
  ListMessagesResponseJson,
  MessageResponseJson,
  TeamConversationJson,
} from "#schema/teamchat/teamchat_pb.js";
import { memberOf } from "../../core/access/companies.ts";
import type { Context } from "../../core/context.ts";
import { inboxOf } from "../../core/notifications.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";

let companies: TestCompanies;
/**
 * Filled anew before each test, since a context belongs to the companies created with it.
 */
const people: Record<string, Context> = {};

beforeEach(async () => {
  companies = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  // Ids, user names and, apart from ana, display names are the same, which is why messages can be
  // checked for "bia".
  for (const id of ["ana", "bia", "caio"]) {
    companies.system.users.create(
      {
        name: id === "ana" ? "Ana Lima" : id,
        email: `${id}@x.example`,
        username: id,
        defaultOrgId: "loja",
        orgs: { loja: memberOf("loja", "sales") },
      },
      id,
    );
    people[id] = companies.as(id, "loja");
  }
});
afterEach(() => companies.close());

/**
 * `path` continues the address of the conversations, so an empty one addresses the list, or
 * creates a group with POST.
 */
const ask = <T>(who: string, verb: "GET" | "POST" | "PUT" | "DELETE", path = "", body = {}) =>
  companies.call<T>(people[who], verb, `/team-chat/conversations${path}`, body);
const list = (who: string) => ask<ListConversationsResponseJson>(who, "GET");
const pair = async (who: string, userId: string) =>
  (await ask<{ conversation: TeamConversationJson }>(who, "POST", "/pair", { userId })).conversation.conversationId!;
const say = async (who: string, id: string, content: string, more = {}) =>
  (await ask<MessageResponseJson>(who, "POST", `/${id}/messages`, { content, ...more })).message!;
/**
 * Only lists messages. It doesn't mark them as read; that takes a POST to the read address of the
 * conversation.
 */
const read = (who: string, id: string, more = {}) =>
  ask<ListMessagesResponseJson>(who, "POST", `/${id}/messages/list`, more);

it("has one conversation for each pair, and nobody else knows of it", async () => {
  const id = await pair("ana", "bia");
  // Opened from the other side, the pair must lead to the same conversation.
  expect(await pair("bia", "ana")).toBe(id);
  const file = { name: "holerite.txt", format: "text/plain", data: Buffer.from("R$ 3.100").toString("base64") };
  const message = await say("ana", id, "Só entre nós", { attachments: [file] });
  const fileId = message.attachments![0].fileId!;
  // Reading, writing, the chat's file link and the general file manager must all answer as if
  // nothing were there. A refusal for lack of permission would reveal that the conversation
  // exists.
  for (const attempt of [
    () => read("caio", id),
    () => say("caio", id, "oi"),
    () => ask("caio", "GET", `/${id}/messages/${message.id}/files/${fileId}`),
    () => companies.call(people.caio, "GET", `/filemanager/${fileId}/record`),
  ]) {
    expect(await outcome(attempt())).toContain("NOT_FOUND");
  }
  // Empty lists and zeros are left out of the JSON, so here and below a missing field stands for
  // the default.
  expect((await list("caio")).conversations ?? []).toEqual([]);
  // Shows that the failures above are due to caio and not to a wrong address.
  expect(await ask<{ link: string }>("bia", "GET", `/${id}/messages/${message.id}/files/${fileId}`)).toHaveProperty(
    "link",
  );
});

it("says so to whoever writes to a colleague who has left", async () => {
  const id = await pair("ana", "bia");
  await say("ana", id, "Até amanhã");
  const { users } = companies.system;
  // Without an entry for the company bia is no longer one of its members, though her user record
  // and name remain.
  users.update("bia", { ...users.get("bia"), orgs: {} });
  expect(await outcome(say("ana", id, "Ligue para a dona Rita"))).toContain("bia está sem acesso ao sistema");
  // Ana can still read the conversation, and the refused message wasn't stored.
  expect((await read("ana", id)).messages).toHaveLength(1);
});

it("counts what is unread by conversation and message, until it is read", async () => {
  const id = await pair("ana", "bia");
  await say("ana", id, "um");
  await say("ana", id, "dois");
  // One conversation with two messages: the outer count is of conversations, the inner one of
  // messages.
  expect(await list("bia")).toMatchObject({
    unreadCount: 1,
    conversations: [{ unreadMessages: 2, lastMessagePreview: "dois" }],
  });
  // Writing moves the author's own read mark, so ana has nothing unread.
  expect((await list("ana")).unreadCount ?? 0).toBe(0);
  await ask("bia", "POST", `/${id}/read`);
  expect((await list("bia")).unreadCount ?? 0).toBe(0);
});

it("gives everything since a message, after a night without connection", async () => {
  const id = await pair("ana", "bia");
  const first = await say("ana", id, "boa noite");
  // Together with the first message this makes 121, more than two pages.
  for (let index = 0; index < 120; index++) await say("ana", id, `linha ${index}`);
  const page = await read("bia", id);
  // The newest 50, in reading order, so the latest line is at the end.
  expect([page.messages!.length, page.messages!.at(-1)!.content, page.hasMore]).toEqual([50, "linha 119", true]);
  // Skipping the newest 100 of 121 leaves 21.
  expect((await read("bia", id, { offset: 100 })).messages!.length).toBe(21);
  // Everything after the first message comes at once, because this way of asking has a limit of
  // 500 and not of a page.
  const missed = await read("bia", id, { afterId: first.id });
  expect([missed.messages!.length, missed.hasMore ?? false]).toEqual([120, false]);
});

it("lets the maker or an administrator delete a group, and its own writer change a message", async () => {
  const { conversation } = await ask<{ conversation: TeamConversationJson }>("ana", "POST", "", {
    group: { name: "Entregas", memberIds: ["bia"] },
  });
  const id = conversation.conversationId!;
  // Caio isn't in the group, so his id must disappear from the mentions.
  const message = await say("ana", id, "@bia confere?", { mentionUserIds: ["bia", "caio"] });
  expect(message.mentionUserIds).toEqual(["bia"]);
  // Bia takes part and knows the message, so here she is told that she lacks permission and not
  // that it doesn't exist.
  expect(await outcome(ask("bia", "PUT", `/${id}/messages/${message.id}`, { content: "outra" }))).toContain(
    "PERMISSION_DENIED",
  );
  expect(await outcome(ask("bia", "DELETE", `/${id}`))).toContain("PERMISSION_DENIED");
  await ask("bia", "POST", `/${id}/leave`);
  // After leaving, a former member is treated like any outsider.
  expect(await outcome(read("bia", id))).toContain("NOT_FOUND");
  await ask("ana", "DELETE", `/${id}`);
  expect((await list("ana")).conversations ?? []).toEqual([]);
});

it("lets everybody leave a group for good, also who made it", async () => {
  const { conversation } = await ask<{ conversation: TeamConversationJson }>("ana", "POST", "", {
    group: { name: "Balcão", memberIds: ["bia", "caio"] },
  });
  const path = `/${conversation.conversationId}`;
  await ask("ana", "POST", `${path}/leave`);
  // A later change by somebody else must not bring ana back as the creator; only a new group adds
  // the acting user by itself.
  await ask("bia", "PUT", path, { group: { name: "Balcão e caixa" } });
  expect(await outcome(read("ana", conversation.conversationId!))).toContain("NOT_FOUND");
  // Bia and caio remain.
  expect((await read("bia", conversation.conversationId!)).participants).toHaveLength(2);
});

it("changes a group without throwing out whom a colleague has taken in meanwhile, and says who came and went", async () => {
  const { conversation } = await ask<{ conversation: TeamConversationJson }>("ana", "POST", "", {
    group: { name: "Balcão", memberIds: ["bia"] },
  });
  const id = conversation.conversationId!;
  await ask("bia", "PUT", `/${id}`, { group: { name: "Balcão" }, addedIds: ["caio"] });
  // Ana's request doesn't mention caio, as if her page had been loaded before bia added him. He
  // has to stay.
  await ask("ana", "PUT", `/${id}`, { group: { name: "Balcão", description: "Quem abre e quem fecha" } });
  expect((await read("caio", id)).participants).toHaveLength(3);
  await ask("ana", "PUT", `/${id}`, { group: { name: "Balcão" }, removedIds: ["bia"] });
  const { participants, messages } = await read("caio", id);
  expect(participants!.map((one) => one.id)).toEqual(["ana", "caio"]);
  // The first line says that the group was created. The change of the description writes no line,
  // so just two more follow.
  expect(messages!.map(({ content }) => content).slice(1)).toMatchObject([
    expect.stringContaining("incluiu"),
    expect.stringContaining("tirou"),
  ]);
});

it("opens no closed group when somebody saves its description, and keeps who is on leave", async () => {
  const { conversation } = await ask<{ conversation: TeamConversationJson }>("ana", "POST", "", {
    group: { name: "Todos", autoAdd: true },
  });
  const path = `/${conversation.conversationId}`;
  // The mask names `auto_add` while the form leaves it out, which closes the group. Its
  // participants become stored members, apart from caio.
  await ask("bia", "PUT", path, {
    group: { name: "Nós" },
    removedIds: ["caio"],
    updateMask: { paths: ["name", "auto_add"] },
  });
  const ana = companies.system.users.get("ana");
  // Inactive in the company for now, as somebody on leave would be.
  const away = { ...ana, orgs: { loja: { ...ana.orgs!.loja, status: "USER_STATUS_INACTIVE" as const } } };
  companies.system.users.update("ana", away);
  // The form of a page that still shows the open group.
  const form = { name: "Todos", autoAdd: true, description: "Folgas" };
  // The mask admits the description only, so the old name and the open state in the form must be
  // ignored. Naming `member_ids` changes nobody either, since members come from the added and
  // removed ids.
  await ask("bia", "PUT", path, { group: form, updateMask: { paths: ["description", "member_ids"] } });
  companies.system.users.update("ana", ana);
  expect((await list("caio")).conversations ?? []).toEqual([]);
  // Ana was away while the group was saved, but is still stored as a member and finds it again on
  // her return.
  expect((await list("ana")).conversations).toMatchObject([{ title: "Nós", description: "Folgas", memberCount: 3 }]);
});

it("takes a changed or deleted message out of the notices too", async () => {
  const id = await pair("ana", "bia");
  const message = await say("ana", id, "O salário dele é R$ 3.100");
  expect(inboxOf(people.bia, "bia").map(({ body }) => body)).toEqual([message.content]);
  await ask("ana", "PUT", `/${id}/messages/${message.id}`, { content: "Falamos depois" });
  // The notice itself is rewritten, so there is still one and the old text is nowhere in the
  // inbox.
  expect(inboxOf(people.bia, "bia").map(({ body }) => body)).toEqual(["Falamos depois"]);
  await ask("ana", "DELETE", `/${id}/messages/${message.id}`);
  // Deleting replaces the text but leaves the notice unread; only reading the conversation changes
  // that.
  expect(inboxOf(people.bia, "bia")).toMatchObject([{ body: "Mensagem apagada", read: false }]);
  await ask("bia", "POST", `/${id}/read`);
  expect(inboxOf(people.bia, "bia")).toMatchObject([{ read: true }]);
});

it("calls who is away once until he reads, also in a group that is new or got another name", async () => {
  const group = { name: "Entregas", memberIds: ["bia"] };
  const { conversation } = await ask<{ conversation: TeamConversationJson }>("ana", "POST", "", { group });
  const id = conversation.conversationId!;
  // Two messages before bia reads, of which only the first may notify her.
  for (const content of ["Reunião às 7h", "Tragam as chaves"]) await say("ana", id, content);
  await ask("bia", "POST", `/${id}/read`);
  // The new name adds a system line to the conversation, which must neither notify her nor use up
  // the notice for the next message.
  await ask("ana", "PUT", `/${id}`, { group: { name: "Rotas" } });
  await say("ana", id, "Amanhã às 6h");
  // Reading in between made her due for a notice again, so the third message appears and the
  // second doesn't.
  expect(inboxOf(people.bia, "bia").map(({ body }) => body)).toEqual(["Reunião às 7h", "Amanhã às 6h"]);
});

it("writes down what a recording says, once for all", async () => {
  const id = await pair("ana", "bia");
  const audio = { name: "voz.wav", format: "audio/wav", data: Buffer.from("RIFF----WAVEfmt ").toString("base64") };
  const message = await say("ana", id, "", { attachments: [audio] });
  const { fileId } = message.attachments![0];
  const transcribe = () =>
    ask<{ transcription: string }>("bia", "POST", `/${id}/messages/${message.id}/transcribe`, { attachmentId: fileId });
  // With no service set up the call fails and stores nothing, so the same request can succeed
  // later.
  expect(await outcome(transcribe())).toContain("AI_NOT_CONFIGURED");

  const asked: string[] = [];
  // A small local server plays the AI service: it keeps each request for the checks below and
  // always answers with the same transcription.
  const server = createServer((request, response) => {
    let body = "";
    request
      .on("data", (part) => (body += part))
      .on("end", () => {
        asked.push(body);
        response.end(JSON.stringify({ choices: [{ message: { content: '{"texto":"Chego às 15h"}' } }] }));
      });
  }).listen(0, "127.0.0.1");
  // Port 0 lets the system choose a free port, which is known only once the server is listening.
  await new Promise((done) => server.once("listening", done));
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`;
  vi.stubEnv("ORBIVA_LOCAL_AI", url);
  const integration = {
    service: "zai",
    clientId: "chave-de-verdade",
    authenticationType: "AUTHENTICATION_TYPE_BEARER",
    connectionFieldValues: {
      base_url: url,
      model: "ouvinte",
    },
  };
  await companies.call(companies.as("loja.admin"), "POST", "/integrations", { integration });
  // Two calls one after the other; the second has to be answered from the stored attachment.
  expect([await transcribe(), await transcribe()]).toEqual([
    { transcription: "Chego às 15h" },
    { transcription: "Chego às 15h" },
  ]);
  // Counts only requests that carry a recording, so others to the same server don't disturb the
  // check.
  expect(asked.filter((body) => body.includes("input_audio"))).toHaveLength(1);
  // The recording must arrive unchanged, with its format named without the "audio/" in front.
  expect(asked.at(-1)).toContain(`"input_audio":{"data":"${audio.data}","format":"wav"}`);
  // Bia asked for the transcription, and ana finds it in the message as well.
  expect((await read("ana", id)).messages!.at(-1)!.attachments![0].transcription).toBe("Chego às 15h");
  server.close();
});
