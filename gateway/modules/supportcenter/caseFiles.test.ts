/*
 * Checks how support conversations leave one company as a file and enter another, and how the
 * dashboard adds them up. Before each test two new companies are built, with Date standing still.
 * Customer messages come into `loja` through `write`, `fileOf` exports them as text, and `take`
 * imports that text into `nova`, where counts, errors and stored records are compared. `nova` has
 * an automatic reply, an automation and an available operator, so that anything an import set off
 * would leave a trace. The dashboard test skips this path and stores its cases directly, to choose
 * their times.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { CaseDashboardResponseJson } from "#schema/supportcenter/case/dashboard_pb.js";
import type {
  CaseExportFileJson,
  ExportCasesResponseJson,
  ImportCasesResponseJson,
} from "#schema/supportcenter/case/casefile_pb.js";
import { AutoReplySchema } from "#schema/supportcenter/autoreply/autoreply_pb.js";
import { SupportChannelSchema } from "#schema/supportcenter/channel/channel_pb.js";
import { DepartmentSchema } from "#schema/supportcenter/department/department_pb.js";
import { OperatorSchema } from "#schema/supportcenter/operator/operator_pb.js";
import { memberOf } from "../../core/access/companies.ts";
import { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { readContent } from "../files/shared/contents.ts";
import { runAlarms } from "./alarms.ts";
import { automations } from "./automations/running.ts";
import { casesOf, messagesOf } from "./cases.ts";
import { visitorsOf } from "./contacts.ts";
import { receive } from "./inbound.ts";
import { consoles } from "./presence.ts";
import { lookAfter } from "./upkeep.rules.ts";

const MINUTE = 60_000;
let companies: TestCompanies;
let camila: Context;
/** Of the same person, in the company to which she moves. */
let there: Context;
const told: string[] = [];

beforeEach(async () => {
  // Only Date is replaced: real timers keep running, so awaited work still finishes. Until `later`
  // is called, each moment in a test is 15:00 UTC.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.parse("2026-12-22T15:00:00Z") });
  consoles.isOpen = () => true;
  companies = await makeWholeCompanies([
    { id: "loja", name: "Loja" },
    { id: "nova", name: "Nova" },
  ]);
  companies.system.users.create(
    {
      name: "Camila Nogueira",
      email: "c@x.example",
      username: "camila",
      defaultOrgId: "loja",
      orgs: { loja: memberOf("loja", "admin"), nova: memberOf("nova", "admin") },
    },
    "camila",
  );
  // Bruno belongs to `loja` alone, while Camila is a member of both companies. The import has to
  // keep her as operator and leave a case of his without one.
  companies.system.users.create(
    {
      name: "Bruno Cardoso",
      email: "b@x.example",
      username: "bruno",
      defaultOrgId: "loja",
      orgs: { loja: memberOf("loja", "admin") },
    },
    "bruno",
  );
  [camila, there] = [companies.as("camila", "loja"), companies.as("camila", "nova")];
  // Both companies get the same equipment, but their channels have different ids. An imported case
  // that kept `zap` as its channel would point to nothing in `nova`.
  for (const [context, id] of [
    [camila, "zap"],
    [there, "outro"],
  ] as const) {
    context.records(OperatorSchema).create({ userId: "camila", name: "Camila" }, `op-${id}`);
    context.records(AutoReplySchema).create({ name: "Noite", message: "Abrimos às 8h." }, "noite");
    context
      .records(SupportChannelSchema)
      .create({ name: "Balcão", type: "CHANNEL_WHATSAPP", autoReply: { enabled: true, autoReplyId: "noite" } }, id);
  }
  // Exists only where the import goes: if imported messages counted as newly created ones, each
  // would be answered with "Olá!" and the message counts would differ.
  automations(there).create({
    name: "Responde",
    active: true,
    event: "AUTOMATION_EVENT_MESSAGE_CREATED",
    actions: [{ type: "AUTOMATION_ACTION_TYPE_SEND_MESSAGE", params: ["Olá!"] }],
  });
  // Makes Camila available in `nova`. Without this, the check that nothing rings would prove
  // little, and the later check that a new message does ring for her would fail.
  await companies.call(there, "POST", "/supportcenter/operators/presence", { available: true, screenId: "s" });
});
afterEach(() => {
  companies.close();
  vi.useRealTimers();
  told.length = 0;
});

/**
 * The clock moves first, so that the alarms run at the new time and find what has become due in
 * between.
 */
const later = (milliseconds: number) => {
  vi.setSystemTime(Date.now() + milliseconds);
  runAlarms(companies.store);
};
const call = <T>(context: Context, path: string, body: object = {}) =>
  companies.call<T>(context, "POST", `/supportcenter/cases/${path}`, body);
/**
 * Brings in a customer's message with a context that names a company but no user. Writing again
 * from the same address continues the open conversation, as the 400-case test does with
 * 31991110100. The name comes from the last three digits: 31991110109 becomes "Cliente 109".
 */
const write = (address: string, content: string, files: object[] = []) =>
  receive(new Context(companies.store, { orgId: "loja" }), {
    channelId: "zap",
    address,
    name: `Cliente ${address.slice(-3)}`,
    content,
    files,
  }).case!;
/**
 * The answer carries the file as base64; decoded, it is the JSON text that `take` accepts and that
 * a test can parse and alter.
 */
const fileOf = async (request: object = {}) =>
  Buffer.from(
    (await call<ExportCasesResponseJson>(camila, "export", request)).export!.fileContent!,
    "base64",
  ).toString();
/**
 * Always imports into `nova`, as Camila. `more` adds request fields such as `validateOnly`, and
 * `errors` falls back to an empty list if the answer has none.
 */
const take = async (text: string, more = {}) => {
  const {
    success,
    failed,
    skipped,
    total,
    errors = [],
  } = await call<ImportCasesResponseJson>(there, "import", { fileString: text, ...more });
  // The counts come as strings, so they are turned into numbers, in the order success, failed,
  // skipped, total.
  return { counts: [success, failed, skipped, total].map(Number), errors };
};

it("says which files an export lacks", async () => {
  // Two files of 9,000,000 bytes make 18,000,000, which `storeFiles` still accepts for one message
  // (its limit is 20 MB). The export has room for just one of them and has to say so.
  const base64Content = Buffer.alloc(9_000_000).toString("base64");
  write(
    "31991110109",
    "Dois vídeos",
    ["a", "b"].map((name) => ({ name, contentType: "video/mp4", base64Content })),
  );
  const answer = await call<ExportCasesResponseJson>(camila, "export", { includeFiles: true });
  expect(answer.export!.missing).toMatch(/^1 arquivo ficou de fora/);
});

it("moves 400 conversations into another company, once, and nothing rings, leaves or begins there", async () => {
  // Rescue after one minute and the request for a rating are switched on in `nova`, so that both
  // would show up on imported cases within the five minutes simulated below.
  await companies.call(there, "PUT", "/supportcenter/config", {
    config: { rescueMinutes: 1, csat: true },
    updateMask: { paths: ["rescue_minutes", "csat"] },
  });
  for (let number = 100; number < 500; number++) write(`31991110${number}`, "Vocês têm queijo?");
  // The two oldest cases are those of 31991110100 and 31991110101; the lookups by address further
  // down depend on this. Camila answers the first and Bruno the second.
  const [first, second] = casesOf(camila).list({ orderBy: [{ fieldName: "createdAt" }], limit: 2 });
  for (const [id, user] of [
    [first!.id, "camila"],
    [second!.id, "bruno"],
  ]) {
    await companies.call(companies.as(user!, "loja"), "POST", `/supportcenter/cases/${id}/messages`, {
      content: "Temos!",
    });
  }
  // Exported without `includeFiles`, so the import can only leave a line with the file's name in
  // place of the attachment.
  write("31991110100", "Foto", [{ name: "lista.txt", contentType: "text/plain", base64Content: "b2k=" }]);
  const text = await fileOf();
  // Puts the import 90 minutes after the conversations, which makes a creation time taken from the
  // import differ from the original one.
  later(90 * MINUTE);

  // A trial run reports the same counts as a real import but stores nothing, as the next line
  // checks. Importing the same text twice then skips all 400 instead of doubling them.
  expect((await take(text, { validateOnly: true })).counts).toEqual([400, 0, 0, 400]);
  expect(casesOf(there).count()).toBe(0);
  expect((await take(text)).counts).toEqual([400, 0, 0, 400]);
  expect((await take(text)).counts).toEqual([0, 0, 400, 400]);
  // Five steps of one minute pass the rescue limit several times, with alarms and upkeep running
  // at each step.
  for (let step = 0; step < 5; step++) {
    later(MINUTE);
    lookAfter(new Context(companies.store, { orgId: "nova" }));
  }
  // Read before anyone writes again, so the ids found here are those of the imported cases, and
  // the messages below must land in the same ones.
  const all = casesOf(there).list();
  expect(
    all.filter(
      ({ ringOperatorId, rescuing, autoRepliedAt, csatAskedAt, executedAutomationIds, channelId }) =>
        ringOperatorId || rescuing || autoRepliedAt || csatAskedAt || executedAutomationIds?.length || channelId,
    ),
  ).toEqual([]);
  // The same words as before, and not one more.
  expect(messagesOf(there).count({ match: { isSystem: false } })).toBe(
    messagesOf(camila).count({ match: { isSystem: false } }),
  );
  const find = (address: string) => all.find(({ visitorPhone }) => visitorPhone === address)!;
  expect(find("31991110100")).toMatchObject({ operatorId: "camila", status: "CASE_STATUS_IN_SERVICE" });
  expect(find("31991110101").operatorId ?? "").toBe("");
  expect(find("31991110100").createdAt).toBe(first!.createdAt);
  const talk = messagesOf(there)
    .list({ match: { caseId: find("31991110100").id }, orderBy: [{ fieldName: "id" }] })
    .filter(({ isSystem, isBot }) => !isSystem && !isBot);
  expect(talk.map(({ content }) => content)).toEqual([
    "Vocês têm queijo?",
    "Temos!",
    "Foto\n[Arquivo não importado: lista.txt]",
  ]);
  // They write again, there: the conversations go on, and now somebody has to care.
  const goOn = (address: string) =>
    receive(new Context(companies.store, { orgId: "nova" }), { channelId: "outro", address, content: "Oi" }).case!;
  expect(goOn("31991110100")).toMatchObject({ id: find("31991110100").id, operatorId: "camila" });
  // Nobody owns this case, so it rings for the available operator. `isQuiet` compares the
  // customer's last message with the time of import, and the five minutes passed above make this
  // message the later one.
  expect(goOn("31991110101")).toMatchObject({ id: find("31991110101").id, ringOperatorId: "camila" });
  // Still 400: the two who wrote again were recognised by their address and not added as new
  // contacts.
  expect(visitorsOf(there).count()).toBe(400);
  // And back: the company knows its own.
  const back = Buffer.from(
    (await call<ExportCasesResponseJson>(there, "export", { ids: [find("31991110101").id] })).export!.fileContent!,
    "base64",
  ).toString();
  expect((await call<ImportCasesResponseJson>(camila, "import", { fileString: back })).skipped).toBe("1");
});

it("brings pictures and documents along, each into its own message", async () => {
  const file = (name: string, text: string) => ({
    name,
    contentType: "text/plain",
    base64Content: Buffer.from(text).toString("base64"),
  });
  // Two messages carry a file named a.txt with different text, so a mix-up by name would show in
  // the comparison.
  write("31991110100", "Duas listas", [file("a.txt", "queijo"), file("b.txt", "café")]);
  write("31991110101", "Outra", [file("a.txt", "doce")]);
  // Longer than other texts may be.
  write("31991110102", "Catálogo", [file("c.txt", "x".repeat(1_000_000))]);
  const text = await fileOf({ includeFiles: true });
  expect((await take(text)).counts).toEqual([3, 0, 0, 3]);
  const contents = await Promise.all(
    messagesOf(there)
      .list({
        conditions: [{ fieldName: "authorType", value: "CASE_AUTHOR_TYPE_VISITOR" }],
        orderBy: [{ fieldName: "id" }],
      })
      .map(async ({ caseId, content, attachments = [] }) => {
        // Reads the files the way a page would: it asks for links, then opens each with the file
        // id from the end of the path and the token from the query.
        const { links = [] } = await call<{ links?: { link: string }[] }>(there, `${caseId}/attachments/links`, {
          fileIds: attachments.map(({ fileId }) => fileId),
        });
        return [
          content,
          ...links.map(({ link }) => {
            const { pathname, searchParams } = new URL(link, "http://local");
            return String(readContent(companies.store, pathname.split("/").at(-1)!, searchParams.get("token")!).bytes);
          }),
        ];
      }),
  );
  expect(contents).toEqual([
    ["Duas listas", "queijo", "café"],
    ["Outra", "doce"],
    ["Catálogo", "x".repeat(1_000_000)],
  ]);
});

it("names what cannot come in, and takes the rest", async () => {
  write("31991110100", "Oi");
  const file = JSON.parse(await fileOf()) as Required<CaseExportFileJson>;
  const [good] = file.cases;
  // Seven entries: the first and last come in, the repeated second is skipped, and four fail for a
  // bad date, a missing case, a count that is no number and a plain string. The changed copies get
  // import keys of their own, or they would pass for duplicates of the first.
  const cases = [
    good,
    good,
    { case: { ...good!.case, importKey: "x:1", createdAt: "ontem" } },
    { interactions: [] },
    { case: { ...good!.case, importKey: "x:2", unreadCount: "muitas" } },
    "texto",
    { case: { ...good!.case, importKey: "x:3" } },
  ];
  const { counts, errors } = await take(JSON.stringify({ ...file, cases }));
  expect(counts).toEqual([2, 4, 1, 7]);
  expect(errors).toHaveLength(4);
  expect(await outcome(take("nome;telefone"))).toContain("não é uma exportação");
  expect(await outcome(take(JSON.stringify({ version: "7", cases: [] })))).toContain('versão "7"');
  expect(await outcome(fileOf({ format: "EXPORT_FORMAT_CSV" }))).toContain("JSON");
});

it("adds up a period, by department and operator, in the support's own time", async () => {
  camila.records(DepartmentSchema).create({ name: "Vendas" }, "vendas");
  const system = new Context(companies.store, { orgId: "loja" });
  const make = (createdAt: string, more: object = {}) =>
    casesOf(system).create({
      visitorId: "v",
      status: "CASE_STATUS_CLOSED",
      createdAt,
      channelOrigin: "CHANNEL_WHATSAPP",
      channelId: "zap",
      ...more,
    });
  // 23:30 of the 20th in Brasília, a Sunday.
  make("2026-12-21T02:30:00.000Z", {
    firstResponseAt: "2026-12-21T02:40:00.000Z",
    resolvedAt: "2026-12-21T04:30:00.000Z",
    csatRating: 5,
    tags: ["preço"],
    operatorId: "camila",
  });
  make("2026-12-21T12:00:00.000Z", {
    firstResponseAt: "2026-12-21T12:20:00.000Z",
    resolvedAt: "2026-12-21T13:00:00.000Z",
    csatRating: 2,
    tags: ["preço"],
    departmentId: "vendas",
    departmentName: "Vendas",
  });
  make("2026-12-21T12:10:00.000Z", { status: "CASE_STATUS_WAITING" });
  // Begun by the company, and closed without having been resolved: it says nothing of how quickly customers are answered.
  make("2026-12-21T15:00:00.000Z", { firstResponseAt: "2026-12-21T15:00:00.004Z", operatorId: "camila" });
  make("2026-12-21T12:10:00.000Z", { mergedIntoCaseId: "x" });
  make("2026-11-01T12:00:00.000Z", { status: "CASE_STATUS_WAITING", number: "7" });
  // The period runs from midnight on the 20th to the end of the 21st at UTC-3, so two local days.
  const figures = (more = {}) =>
    call<CaseDashboardResponseJson>(camila, "dashboard", {
      from: "2026-12-20T03:00:00Z",
      to: "2026-12-22T02:59:59.999Z",
      ...more,
    });
  const { totals, perDay, perHour, oldestOpen, backlog, topics } = await figures();
  // First answers took 10 and 20 minutes, resolutions 120 and 60, ratings were 5 and 2: on average
  // 15, 90 and 3.5. Counting the case answered after 4 ms would pull the first average down to 10.
  // The merged case and the one from November are not among the four.
  expect(totals).toEqual({
    totalCases: 4,
    openCases: 1,
    resolvedCases: 2,
    avgResolutionMinutes: 90,
    avgFirstResponseMinutes: 15,
    avgRating: 3.5,
    ratingCount: 2,
  });
  expect(perDay).toEqual([
    { day: "2026-12-20", count: 1 },
    { day: "2026-12-21", count: 3 },
  ]);
  expect(perHour).toEqual(
    expect.arrayContaining([
      { weekday: 0, hour: 23, count: 1 },
      { weekday: 1, hour: 9, count: 2 },
    ]),
  );
  // Open cases are listed whatever the period: number 7 from November comes first, then the
  // waiting one, which has no number and shows "0".
  expect([oldestOpen!.map(({ number }) => number), backlog!.map(({ count }) => count), topics!.length]).toEqual([
    ["7", "0"],
    [1, 1],
    2,
  ]);
  expect((await figures({ departmentId: "vendas" })).totals!.totalCases).toBe(1);
  // Both filters must hold at once. The only case of the department has no operator, so none is
  // left.
  expect((await figures({ departmentId: "vendas", operatorId: "camila" })).totals!.totalCases ?? 0).toBe(0);
});
