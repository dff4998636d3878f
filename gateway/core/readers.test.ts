/*
 * Compares answers given by the gateway itself with those given by its reader threads, and then
 * tries the ways in which a thread hands work back. Two gateways run for the whole file on
 * separate copies of the sample data: `here` with the usual threshold and `aside` with a threshold
 * of 0. The first test needs equal data in both, while later ones write into `aside` only, so
 * their order matters. The last three tests build a `Readers` of their own, where they can choose
 * the store, the caller and the fallback.
 */
import { rmSync } from "node:fs";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { BatchSchema } from "#schema/batch/batch_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { type Gateway, startGateway } from "../gateway.ts";
import { copyOfSamples, password, user } from "../testData.ts";
import { findUser } from "./access/passwords.ts";
import { runners } from "./threads.ts";
import { Context } from "./context.ts";
import { mailsTo, OUTBOX_PATH } from "./outbox.ts";
import { Readers } from "./readers.ts";
import { routeOf, services } from "./schema.ts";
import { Store, TooMuch } from "./store.ts";

const folders: string[] = [];
let here: Gateway;
let aside: Gateway;

/**
 * Port 0 lets the system pick a free port, so both gateways can run at once. Without `threadsFrom`
 * the gateway keeps its own default.
 */
async function start(threadsFrom?: number): Promise<Gateway> {
  const dataFolder = await copyOfSamples();
  folders.push(dataFolder);
  return startGateway({ port: 0, dataFolder, threadsFrom });
}

beforeAll(async () => {
  here = await start();
  aside = await start(0);
});
afterAll(async () => {
  // A gateway is undefined if `beforeAll` failed before it started, hence the `?.`. The folders go
  // only after both are closed, since their databases are open until then.
  await Promise.all([here, aside].map((gateway) => gateway?.close()));
  for (const folder of folders) rmSync(folder, { recursive: true });
});

/** A signed-in caller. */
async function signIn({ address }: Gateway) {
  const call = async (path: string, body: object, headers = {}, method = "POST") => {
    // `fetch` throws when a GET has a body, so the body is left out there.
    const content = method === "GET" ? {} : { body: JSON.stringify(body) };
    const answer = await fetch(`${address}/api${path}`, {
      method,
      headers: { "content-type": "application/json", ...headers },
      ...content,
    });
    return { status: answer.status, body: await answer.json() };
  };
  const login = await call("/users/login", { username: user, password });
  const headers = { Token: login.body.token, "Grpc-Metadata-tenant": "serra-azul" };
  // Without a verb, the undefined argument falls back to POST. Headers in `more` come last and
  // replace those of the session.
  return (path: string, body: object, verb?: string, more = {}) => call(path, body, { ...headers, ...more }, verb);
}

// First: the next test writes into one of them only.
it("every call that runs in a thread answers there what it answers here", { timeout: 120_000 }, async () => {
  const callers = [await signIn(here), await signIn(aside)];
  const period = {
    inicio: "2020-01-01",
    fim: "2040-01-01",
    dataHoraInicial: "2020-01-01T03:00:00Z",
    dataHoraFinal: "2040-01-01T03:00:00Z",
  };
  // One body goes to all routes, so some may refuse it. The comparison still holds then, because
  // `plain` covers the status and the refusal as well.
  const body = {
    ...period,
    module: "pedido",
    datasource: "vendas",
    method: "MINIMO",
    inactivityRule: { diasSemComprar: 10 },
  };
  // Each gateway has its own clock, and names what it has made since its start, such as the next cycles of contracts.
  const plain = (answer: object) => JSON.stringify(answer).replace(/\d{4}-\d\d-\d\dT[\d:.]+Z|\b[0-9a-f]{24}\b/g, "");
  for (const { path, verb } of services.flatMap(({ methods }) => methods.map(routeOf)).filter((route) => route.aside)) {
    // Both gateways are asked at the same time, which keeps answers that depend on the clock close
    // together.
    const isSame = async () => {
      const [near, far] = await Promise.all(callers.map((call) => call(path, body, verb)));
      return plain(far!) === plain(near!);
    };
    // What is printed names its minute, which may turn between the two.
    expect((await isSame()) || (await isSame()), path).toBe(true);
  }
});

it("what a thread reads is what the gateway itself would answer, and as new", async () => {
  const [near, far] = [await signIn(here), await signIn(aside)];
  const report = {
    datasource: "person",
    reportName: "PessoasLista",
    filter: { conditions: [{ fieldName: "address[*].city", operator: "CONTAINS", value: "belo" }] },
  };
  const people = async (call: typeof near) =>
    JSON.parse((await call("/reports/data", report)).body.reportData.data) as { name: string }[];
  const before = await people(far);
  expect(before.length).toBeGreaterThan(0);
  expect(before).toEqual(await people(near));
  await far("/pessoas", { person: { name: "Aurora de Minas", address: [{ city: "Belo Horizonte" }] } });
  // The thread opened its store before this person was saved, so finding her shows that each
  // question reads a new snapshot.
  expect((await people(far)).map(({ name }) => name)).toContain("Aurora de Minas");
  // Refusals arrive as such, and what is to be mailed goes out, once.
  const wrong = [near, far].map((call) => call("/reports/data", { datasource: "none" }));
  expect(await wrong[1]).toEqual(await wrong[0]);
  expect(await wrong[1]).toMatchObject({ status: 404 });
  const mailed = await far("/pessoas/report", {
    tipoRelatorio: "PessoasLista",
    listRequest: { filter: {} },
    mail: user,
  });
  expect(mailed.status).toBe(200);
  const outbox = await (await fetch(`${aside.address}${OUTBOX_PATH}`)).text();
  expect(outbox.match(/PessoasLista|Segue o relatório/g)).toHaveLength(1);
  // A retry with the same id reads again, but sends the mail only once.
  for (const _ of [1, 2]) {
    // `Readers.answer` removes the request id before it asks the thread, so the report is read
    // both times. The id counts only in the main thread, where `workOnce` lets the mail out the
    // first time and skips it the second.
    const request = { tipoRelatorio: "PessoasLista", listRequest: { filter: {} }, mail: "uma.vez@x.example" };
    expect((await far("/pessoas/report", request, "POST", { requestid: "relatorio" })).status).toBe(200);
  }
  const later = await (await fetch(`${aside.address}${OUTBOX_PATH}`)).text();
  expect(later.match(/uma\.vez@x\.example/g)).toHaveLength(1);
  // A list that nobody limits is read there too, and an inventory is stored from there.
  const [all, some] = await Promise.all(
    [near, far].map((call) => call("/pessoas/list", { filter: { orderBy: [{ fieldName: "name" }] } })),
  );
  // The difference of one is the person added above, who exists only in the data of `aside`.
  expect(some.body.personList.length).toBe(all.body.personList.length + 1);
  const { inventario } = (await far("/inventarios", { inventario: { descricao: "Balanço" } })).body;
  const made = (await far(`/inventarios/${inventario.id}/gerar`, {})).body.inventario;
  expect(made.itens).toHaveLength(made.totalItens);
  expect(made.totalItens).toBeGreaterThan(100);
});

it("answers a long change with a key as without, and the same when it is sent again", async () => {
  const far = await signIn(aside);
  const { inventario } = (await far("/inventarios", { inventario: { descricao: "Balanço" } })).body;
  // `Readers.answer` takes `TooMuch` as the sign to move a "page" call to a thread, so this forces
  // the move whatever the size of the data. The spy works in this process's main thread only, as a
  // worker loads its own copy of the module.
  const large = vi.spyOn(Store.prototype, "sparing").mockImplementation(() => {
    throw new TooMuch();
  });
  const make = () => far(`/inventarios/${inventario.id}/gerar`, {}, "POST", { requestid: "balanco" });
  const made = await make();
  expect(made.body.inventario?.itens?.length).toBeGreaterThan(100);
  // The second call carries the same id, and has to bring back the stored answer, status included.
  expect(await make()).toEqual(made);
  large.mockRestore();
});

it("counts what somebody takes along in files that several threads write", async () => {
  const folder = await copyOfSamples();
  folders.push(folder);
  const store = new Store(folder);
  // With `from: 0` every store is large enough for threads. The constructor also enters itself in
  // `runners` for this store, which the next test relies on.
  const readers = new Readers(store, { origin: "", from: 0 });
  const system = new Context(store, { orgId: "serra-azul" });
  const salesman = findUser(store, "bruno@serraazul.example");
  const ids = system
    .records(PersonSchema)
    .list({ limit: 220 })
    .map(({ id = "" }) => id);
  // Makes sure that both calls below have work: with 201 ids or more, the first takes 110 and the
  // second at least 91.
  expect(ids.length).toBeGreaterThan(200);
  // The fallback rejects, so the test fails if the export is done in the main thread instead of a
  // worker.
  const take = (some: string[]) =>
    readers.answer(
      {
        verb: "POST",
        path: "/pessoas/export",
        body: { filter: { ids: some } },
        texts: {},
        caller: { user: salesman, orgId: "serra-azul" },
      },
      () => Promise.reject(new Error("not here")),
    );
  // Two exports at once occupy two threads, neither of which knows what the other gave out. Their
  // `taken` lists meet in the main thread, where `countTaken` adds them up, and one notice is
  // expected for both.
  await Promise.all([take(ids.slice(0, 110)), take(ids.slice(110))]);
  expect(mailsTo(store, user).filter(({ subject }) => subject.includes("baixou dados"))).toHaveLength(1);
  await readers.close();
  store.close();
});

it("work that comes to write is done by the gateway itself, all of it", async () => {
  const folder = await copyOfSamples();
  folders.push(folder);
  const store = new Store(folder);
  const readers = new Readers(store, { origin: "", from: 0 });
  const context = new Context(store, { user: findUser(store, user), orgId: "serra-azul" });
  // The batch has expired since it was stored, which the list of batches writes down.
  context
    .records(BatchSchema)
    .create({ productId: "milk", productName: "Leite", batchNumber: "L1", expirationDate: "2020-01-01T03:00:00Z" });
  // The thread's store is read-only, so writing down the expiry ends the attempt with `mustWrite`,
  // and `here` does the whole work again. Exactly one mail below shows that the first attempt left
  // none behind.
  await runners.get(store)!.work("scheduled report", context, {
    reportName: "LotesVencimento",
    email: "estoque@x.example",
    format: "REPORT_FORMAT_CSV",
  });
  expect(mailsTo(store, "estoque@x.example")).toHaveLength(1);
  await readers.close();
  store.close();
});

it("a thread that fails while nobody asks it anything takes nobody with it", async () => {
  const told = vi.spyOn(console, "error").mockImplementation(() => undefined);
  // The constructor uses only these two fields. As 1 byte is at least 0, it starts a thread at
  // once, and that thread finds no database in the folder.
  const readers = new Readers({ folder: "/nowhere", bytes: 1 } as Store, { origin: "", from: 0 });
  // The thread loads all rules before it opens the store, so its failure may take a while to show.
  await vi.waitFor(() => expect(told).toHaveBeenCalled(), 60_000);
  told.mockRestore();
  // The next call gets a new thread, and its own refusal.
  const question = { verb: "POST", path: "/reports/data", body: {}, texts: {}, caller: {} };
  // The fallback would succeed, so a rejection can only come from the new thread.
  await expect(readers.answer(question, () => Promise.resolve())).rejects.toThrow("database");
  await readers.close();
});
