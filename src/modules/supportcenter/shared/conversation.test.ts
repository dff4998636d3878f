/*
 * Checks the support center's shared helpers on plain data, from the order of the conversation
 * list to channel names, message edits, attachments, calls and typing notices. Times are set back
 * from one fixed instant, which is handed to the functions whose result hangs on the present, so
 * the day of the run does not matter. Cases pass through toRow and edited messages through
 * fromInteraction, so these conversions are exercised along with the helpers. Expected texts are
 * the Portuguese ones that users read.
 */
import { expect, it, vi } from "vitest";
import { admitAttachments, batchedAttachmentLoader } from "./attachments";
import { callEventText, type CallRecord } from "./calls";
import { toRow } from "./caseRow";
import { fromInteraction } from "./chatMessage";
import { parseSharedContacts } from "./contacts";
import {
  canEditMessage,
  channelDisplayName,
  conversationParticipants,
  conversationViewers,
  deliveryBadge,
  groupMessagesByDay,
  reachableChannels,
} from "./conversation";
import { buildConversationList, groupConversations, linkCandidates } from "./inbox";
import { remember, suggestPhrases } from "./phrases";
import { presenceLabel, typingText } from "./signals";

/**
 * A Tuesday in the middle of the afternoon, so that messages a few minutes old still fall on the
 * same day.
 */
const NOW = Date.parse("2026-12-22T15:00:00Z");
const minutesAgo = (minutes: number) => new Date(NOW - minutes * 60_000).toISOString();
const row = (id: string, more = {}) => toRow({ id, ...more });

// Sixty cases, each a minute older than the one before. Only the odd ones have been waiting, each
// since its last activity.
it("orders cards by activity or by waiting, pinned ones first, and never loses the open one", () => {
  const cases = Array.from({ length: 60 }, (_, index) =>
    row(String(index), { lastActivityAt: minutesAgo(index), waitingSince: index % 2 ? minutesAgo(index) : undefined }),
  );
  // Case 55 lies beyond the first fifty cards, and 20 and 30 are pinned out of their order.
  const { visible, hiddenCount, total } = buildConversationList(cases, {
    now: NOW,
    selectedId: "55",
    fixadas: ["20", "30"],
  });
  // Fifty cards are 20, 30 and the other 48 of 0 to 49. The open case 55 comes behind them at
  // index 50, which leaves 60 - 51 = 9 hidden.
  expect([visible.length, hiddenCount, total, visible[50].id]).toEqual([51, 9, 60, "55"]);
  expect(visible.slice(0, 3).map(({ id }) => id)).toEqual(["20", "30", "0"]);
  // The longest wait comes first: 59 minutes, then 57, as the even cases do not wait at all.
  expect(buildConversationList(cases, { now: NOW, ordem: "aguardando", limit: 2 }).visible.map(({ id }) => id)).toEqual(
    ["59", "57"],
  );
  // Even a limit that leaves room for no card keeps the open one.
  expect(buildConversationList(cases, { limit: -1, selectedId: "3" }).visible.map(({ id }) => id)).toEqual(["3"]);
});

it("groups by the counts of all cases, not of the loaded ones only", () => {
  // One waiting case is loaded while the counts speak of three, and the second case has no status.
  const groups = groupConversations([row("1", { status: "CASE_STATUS_WAITING" }), row("2")], "status", [
    { value: "CASE_STATUS_WAITING", count: 3 },
    { value: "CASE_STATUS_CLOSED", count: 0 },
  ]);
  // The waiting group shows 3 though it holds one item. The case without status is missing from
  // the counts and is counted from what is loaded, and a status with count 0 gets no group.
  expect(groups.map(({ label, count, items }) => [label, count, items.length])).toEqual([
    ["Sem situação", 1, 1],
    ["Aguardando", 3, 1],
  ]);
  // A criterion that is not known gives no groups, rather than one group with everything.
  expect(groupConversations([row("1")], "cor")).toEqual([]);
});

it("offers each case once for a link, and none that is linked or merged", () => {
  // Case 1 is the one to link from, 2 is linked to it already and 4 was merged into another. Case
  // 3 stands in both lists and must come out once, as a suggestion.
  const found = linkCandidates(
    row("1", { linkedCases: [{ id: "2" }] }),
    [row("3")],
    [row("1"), row("2"), row("3"), row("4", { mergedIntoCaseId: "9" }), row("5")],
  );
  expect(found.map(({ id, sugerido }) => [id, sugerido])).toEqual([
    ["3", true],
    ["5", false],
  ]);
});

it("parts messages by day, and says where a sender goes on", () => {
  const message = (minutes: number, senderId = "a") => ({ createdAt: minutesAgo(minutes), senderId });
  // 3000 minutes are 50 hours, which leads from Tuesday back to Sunday. The last message has no
  // time at all.
  const groups = groupMessagesByDay([message(3000), message(10), message(8), message(7, "b"), { senderId: "a" }], NOW);
  // Under "Hoje" the second message follows its sender's first by two minutes and goes on. The
  // third is one minute later but from another sender, so it starts anew.
  expect(groups.map(({ label, messages }) => [label, messages.map(({ continuacao }) => continuacao)])).toEqual([
    ["domingo", [false]],
    ["Hoje", [false, true, false]],
    ["Sem data", [false]],
  ]);
});

it("tells the way of a message by its ticks", () => {
  const own = { senderType: "operator", deliveryAt: "2026-12-22T15:04:00Z" } as const;
  expect(deliveryBadge({ ...own, deliveryStatus: "FAILED", deliveryDetail: "Número sem WhatsApp." })?.titulo).toBe(
    "Não foi entregue: Número sem WhatsApp.",
  );
  // The hour depends on the time zone of the machine, so only the minutes are pinned down.
  expect(deliveryBadge({ ...own, deliveryStatus: "READ" })?.titulo).toMatch(/^Lida às \d\d:04$/);
  // An unknown status shows no badge, and neither does a message of the customer, whatever its
  // status.
  expect(deliveryBadge({ ...own, deliveryStatus: "X" })).toBeNull();
  expect(deliveryBadge({ senderType: "visitor", deliveryStatus: "READ" })).toBeNull();
});

it("names the channel by its record, else by its kind", () => {
  // Two WhatsApp channels and a single e-mail channel: a kind alone settles the name only where
  // one record has it.
  const channels = {
    a: { id: "a", name: "Balcão", type: "CHANNEL_WHATSAPP" },
    b: { id: "b", name: "Entregas", type: "CHANNEL_WHATSAPP", integrationId: "i" },
    c: { id: "c", name: "Caixa", type: "CHANNEL_EMAIL" },
  } as const;
  const name = (channel: unknown, more = {}) => channelDisplayName(channel, { channels, ...more });
  // In order: found by channel id, by integration id, undecided between two and so named by kind,
  // the only one of its kind, named by its widget for want of a record, and of no known kind.
  expect([
    name(1, { channelId: "a" }),
    name(1, { integrationId: "i" }),
    name(1),
    name("CHANNEL_EMAIL"),
    name(3, { widgetConfigId: "w", widgets: { w: { name: "Loja" } } }),
    name(9),
  ]).toEqual(["Balcão", "Entregas", "WhatsApp", "Caixa", "Loja", ""]);
});

it("reaches a contact on the active channels for which he has an address", () => {
  const channels = [
    { id: "w", type: "CHANNEL_WHATSAPP" },
    { id: "e", type: "CHANNEL_EMAIL" },
    { id: "x", type: "CHANNEL_EMAIL", active: false },
    { id: "t", type: "CHANNEL_TELEGRAM" },
  ] as const;
  // The first phone is too short and the second long enough, yet the third wins because it is
  // known from WhatsApp. The blank e-mail is passed over for the one with an "@".
  const found = reachableChannels(channels, [
    { phone: "3199", email: " " },
    { phone: "31988880000" },
    { phone: "31977770000", byWhatsApp: true, email: "a@b.c" },
  ]);
  // The inactive e-mail channel drops out, and so does Telegram, for which an identity holds no
  // address.
  expect(found.map(({ id, recipient }) => [id, recipient])).toEqual([
    ["w", "31977770000"],
    ["e", "a@b.c"],
  ]);
});

// The photo is found by the digits of the phone, 3132221100. Seven digits are too few for a phone,
// so "Ana, 1234567" stays whole as a name. Blank lines are skipped, but one line without the
// prefix makes the whole message ordinary text.
it.each([
  ["Contato: Zé da Padaria, (31) 3222-1100", [{ name: "Zé da Padaria", phone: "(31) 3222-1100", photo: "/f" }]],
  [
    "Contato: Ana, 1234567\n\nContato: Só Nome",
    [
      { name: "Ana, 1234567", phone: "", photo: "" },
      { name: "Só Nome", phone: "", photo: "" },
    ],
  ],
  ["Contato: Ana\nVeja só", []],
])("reads shared contacts in %j", (text, contacts) =>
  expect(parseSharedContacts(text, '{"3132221100":"/f"}')).toEqual(contacts),
);

it("shows who takes part and who only looks on", () => {
  // The responsible operator is among the joined ones too, and must be listed once. Operator b has
  // no name anywhere.
  const item = row("1", {
    visitorName: " ",
    operatorId: "a",
    operatorName: "Ana",
    joinedOperators: [{ id: "a", name: "Ana" }, { id: "b" }],
  });
  // Operator c has the case open twice, d looks at another case, and "eu" is the reader himself.
  const options = {
    vendo: { a: ["1"], c: ["1", "1"], d: ["2"], eu: ["1"] },
    euId: "eu",
    operadores: { c: { name: "Caio" } },
  };
  expect(conversationParticipants(item, options).map(({ nome, papel, vendo }) => [nome, papel, vendo])).toEqual([
    ["Visitante", "Cliente", false],
    ["Ana", "Responsável", true],
    ["Operador", "Na conversa", false],
  ]);
  // Ana looks on as well but takes part, and the reader is not shown to himself, which leaves
  // Caio, once.
  expect(conversationViewers(item, options).map(({ nome }) => nome)).toEqual(["Caio"]);
});

it("lets a message be edited where and as long as the customer sees the change", () => {
  const reader = { userId: "eu", userName: "Eu" };
  const base = {
    id: "1",
    content: "a",
    authorType: "CASE_AUTHOR_TYPE_OPERATOR",
    authorId: "eu",
    createdAt: minutesAgo(14),
  } as const;
  // Each call changes a message of the reader's own that is 14 minutes old.
  const can = (more: object, official: string[] = []) =>
    canEditMessage(fromInteraction({ ...base, ...more }, reader), "eu", NOW, official);
  const file = [{ fileId: "f", name: "a.pdf" }];
  // WhatsApp allows the change at 14 minutes and no longer at 15, and not on an official channel
  // or with a file. Telegram refuses the file too, the web chat sets no such time limit, e-mail
  // allows nothing, and another author's message stays closed.
  expect([
    can({ channel: "CHANNEL_WHATSAPP" }),
    can({ channel: "CHANNEL_WHATSAPP", createdAt: minutesAgo(15) }),
    can({ channel: "CHANNEL_WHATSAPP", channelId: "m" }, ["m"]),
    can({ channel: "CHANNEL_WHATSAPP", content: "", attachments: file }),
    can({ channel: "CHANNEL_TELEGRAM" }),
    can({ channel: "CHANNEL_TELEGRAM", attachments: file }),
    can({ channel: "CHANNEL_WEB", createdAt: minutesAgo(9999) }),
    can({ channel: "CHANNEL_EMAIL" }),
    can({ channel: "CHANNEL_WEB", authorId: "outro" }),
  ]).toEqual([true, false, false, false, true, false, true, false, false]);
});

it("admits files one by one, and says why one stays out", () => {
  const file = (name: string, size: number, type = "image/png") => ({ name, size, type });
  const policy = { maxSizeBytes: 100, maxTotalBytes: 150, maxAttachmentsPerMessage: 3, allowedMimeTypes: ["image/*"] };
  // The second argument is 0, so the message starts without attachments.
  const { aceitos, erros } = admitAttachments(
    [
      file("a", 101),
      file("b", 90),
      file("c", 80),
      file("d", 1, "text/html"),
      file("e", 50),
      file("f", 5),
      file("g", 5),
      file("h", 500),
    ],
    0,
    policy,
  );
  // File b brings the total to 90. File c would make it 170 and stays out, but the smaller e still
  // fits at 140, and f at 145 takes the third place.
  expect(aceitos.map(({ name }) => name)).toEqual(["b", "e", "f"]);
  // One error each for a (size), c (total) and d (type), and a single one for g and h together,
  // which both come after the last place is taken.
  expect(erros).toHaveLength(4);
  expect(erros.at(-1)).toBe("Máximo de 3 anexos por mensagem");
});

it("asks for the files of a conversation together, and each of them once", async () => {
  // The answer leaves out "x", as for a file that the conversation does not have.
  const load = vi.fn(async (_: string, ids: string[]) =>
    Object.fromEntries(ids.filter((id) => id !== "x").map((id) => [id, `/${id}`])),
  );
  const get = batchedAttachmentLoader(load, { maxPorPedido: 3 });
  // Catching each promise by itself shows that the missing file fails alone and the others still
  // arrive.
  const asked = ["a", "a", "x", "b"].map((id) => get("1", id).catch((error: Error) => error.message));
  expect(await Promise.all([...asked, get("2", "c")])).toEqual([
    "/a",
    "/a",
    "anexo não encontrado na conversa",
    "/b",
    "/c",
  ]);
  // The doubled "a" is asked for once, no request exceeds three files, and conversations are never
  // mixed. Sorting keeps the order of the requests out of the test.
  expect(load.mock.calls.toSorted()).toEqual([
    ["1", ["a", "x"]],
    ["1", ["b"]],
    ["2", ["c"]],
  ]);
});

it("says what became of a call", () => {
  // An answered video call of 65 seconds, from which each case changes only what it is about.
  const call = (more: Partial<CallRecord>) =>
    callEventText(
      {
        id: "",
        kind: "video",
        status: "ENDED",
        startedBy: "",
        operatorId: "",
        answeredAt: "",
        endedAt: "",
        durationSeconds: 65,
        number: "31988880000",
        app: "",
        ...more,
      },
      { operatorName: "Ana" },
    );
  // 65 seconds read as 1:05, and an unknown status leaves just the kind of call.
  expect([
    call({}),
    call({ kind: "phone", status: "RINGING" }),
    call({ kind: "phone", status: "LOGGED", app: "WHATSAPP" }),
    call({ status: "?" }),
  ]).toEqual([
    "Chamada de vídeo (1:05)",
    "Ana está ligando para (31) 98888-0000…",
    "Ligação para (31) 98888-0000 pelo WhatsApp",
    "Chamada de vídeo",
  ]);
});

it("offers sentences that were written before", () => {
  // The repeated sentence is kept once with two uses.
  const often = ["Bom dia!", "Bom dia!", "Bom retorno"].reduce(remember, []);
  expect(often.map(({ text, uses }) => [text, uses])).toEqual([
    ["Bom dia!", 2],
    ["Bom retorno", 1],
  ]);
  // A text of 301 characters is not remembered, and the very same array comes back, not a copy.
  expect(remember(often, "x".repeat(301))).toBe(often);
  const memory = {
    minhas: often,
    equipe: [
      { chave: "bom dia!", text: "bom dia!", uses: 9 },
      { chave: "bom saber", text: "Bom saber" },
    ],
  };
  // The team's "bom dia!" has the same key as the reader's own and is dropped despite its nine
  // uses. Own sentences come before the team's.
  expect(suggestPhrases(memory, "BOM").map(({ texto, daEquipe }) => [texto, daEquipe])).toEqual([
    ["Bom dia!", false],
    ["Bom retorno", false],
    ["Bom saber", true],
  ]);
  // Two letters are too few to suggest anything, and a sentence already typed in full has nothing
  // left to offer.
  expect([suggestPhrases(memory, "bo"), suggestPhrases(memory, "bom dia!")]).toEqual([[], []]);
});

it("says who is there and who types", () => {
  // Without a connection the chosen availability does not count. The family emoji is several code
  // points joined into one sign and must not be cut apart.
  expect([
    presenceLabel(false, { availability: "AWAY" }).titulo,
    presenceLabel(true, { availability: "UNAVAILABLE" }).cor,
    presenceLabel(true, { message: "👨‍👩‍👧 em casa" }),
  ]).toMatchObject(["Offline", "offline", { emoji: "👨‍👩‍👧", titulo: "Disponível: 👨‍👩‍👧 em casa" }]);
  const people = ["Ana Lima", "Bia Reis", "Caio", "Davi"].map((nome) => ({ nome }));
  // One person needs no name here, two are named by first name, and of four the last two become a
  // number.
  expect([0, 1, 2, 4].map((count) => typingText(people.slice(0, count))?.texto)).toEqual([
    undefined,
    "digitando…",
    "Ana e Bia estão digitando…",
    "Ana, Bia e mais 2 estão digitando…",
  ]);
  // With the second argument even a single person is named, and a phone number is not shortened at
  // its blank as a full name is.
  expect(typingText([{ nome: "(31) 99111-0008" }], true)?.texto).toBe("(31) 99111-0008 está digitando…");
});
