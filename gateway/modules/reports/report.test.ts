/*
 * Drives a running gateway over HTTP, from sign-in to reports, views, data sources and the page
 * for printing, and checks what an administrator and a cashier get back. The gateway works on a
 * copy of the sample data and is shared by the tests, so what one of them changes is there for the
 * next; this is why some put things back before they end. Requests go through sessions, functions
 * that hold a token and a company. Only the test of two colleagues who draw the same layout builds
 * companies of its own and calls the services without the network.
 */
import { rmSync } from "node:fs";
import { request } from "node:http";
import { setTimeout as pause } from "node:timers/promises";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import type { CreateDataSourceResponseJson, ExecuteQueryResponseJson } from "#schema/datasource/datasource_pb.js";
import type { ReportJson } from "#schema/report/report_pb.js";
import { layoutText, readLayout } from "../../../src/modules/reports/shared/layout.ts";
import { memberOf } from "../../core/access/companies.ts";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome } from "../../core/testCompanies.ts";
import { startGateway, type Gateway } from "../../gateway.ts";
import { copyOfSamples, password, user } from "../../testData.ts";
import { systemReports } from "./shared/definitions.ts";
import { isReading, PLAYED_DATABASE } from "./shared/outsideSources.ts";

const dataFolder = await copyOfSamples();
let gateway: Gateway;
let admin: Session, cashier: Session;
/**
 * Derived from the function below, so that a change to its parameters or its answer reaches the
 * sessions too.
 */
type Session = ReturnType<typeof as>;

/**
 * Fields of many different answers in one type. An answer holds just those of its own route, and
 * the cast in the session checks nothing: a field that was not sent reads as undefined.
 */
interface Body {
  token: string;
  message: string;
  report: ReportJson;
  reportList: ReportJson[];
  reportView: { id: string; reports_names: string[] };
  reportViewList: object[];
  reportData: { org: { name: string }; filter: string; data: string };
  response: { data: string };
  favoriteReports: string[];
  format: string;
  result: string;
}

/**
 * Takes the token and the company first, then the request. The company can be changed for a single
 * request, and undefined falls back to that of the session. Without a token it is somebody who has
 * not signed in.
 */
const as =
  (token = "", org = "serra-azul") =>
  async (verb: string, path: string, body?: unknown, tenant = org) => {
    const headers = { Token: token, "Grpc-Metadata-tenant": tenant };
    // Without a body the option stays undefined, since fetch refuses a GET that has one.
    const answer = await fetch(`${gateway.address}/api${path}`, {
      method: verb,
      headers,
      body: body ? JSON.stringify(body) : undefined,
    });
    // Fails if the answer is not JSON, so the tests fetch pages and files without a session.
    return { status: answer.status, body: (await answer.json()) as Body };
  };
/**
 * Signs in through a session without a token, and puts the token from the answer into a new one.
 * If none came, the default makes it empty, and the failure shows only at a later request.
 */
const signIn = async (username: string) => as((await as()("POST", "/users/login", { username, password })).body.token);

beforeAll(async () => {
  // Port 0 lets the system pick a free one, so the tests take the port from the gateway's address.
  gateway = await startGateway({ port: 0, dataFolder });
  [admin, cashier] = [await signIn(user), await signIn("camila@serraazul.example")];
});
afterAll(async () => {
  // Closed before its folder is deleted, so that nothing is still working on the files.
  await gateway.close();
  rmSync(dataFolder, { recursive: true });
});

const MODULE = "person_relatorios";
const list = async (org?: string) => (await admin("POST", "/reports/list", { modulo: MODULE }, org)).body.reportList;
/**
 * Returns a list and not one name, so that two defaults at once would fail the comparison as well.
 */
const defaults = async (org?: string) => (await list(org)).filter(({ padrao }) => padrao).map(({ nome }) => nome);

it("a company changes its copy, makes it the default, and no other company sees it", async () => {
  const model = (await list()).find(({ padrao }) => padrao)!;
  // Replaces the first occurrence only, which is enough to tell the copy from the model.
  const template = model.template!.replace("Código", "Cód.");
  const { report: copy } = (
    await admin("PUT", `/reports/${model.id}`, { report: { ...model, template, descricao: "Minha lista" } })
  ).body;
  // The PUT went to the model's id, but the answer is a new report: it has a name of its own,
  // belongs to the company, and does not become the default by itself.
  expect(copy).toMatchObject({
    nome: "PessoasLista_copia",
    descricao: "Minha lista",
    padraoSistema: false,
    padrao: false,
    template,
  });
  // The default is kept by company: here the copy takes the model's place, while the other company
  // still has the model.
  expect((await admin("PUT", `/reports/${copy.id}/default`, { module: MODULE })).status).toBe(200);
  expect(await defaults()).toEqual(["PessoasLista_copia"]);
  expect(await defaults("tavensa")).toEqual(["PessoasLista"]);
  expect((await list()).find(({ id }) => id === model.id)!.template).toBe(model.template);

  // Without the copy the model is the default again, and the later tests find the list as it was.
  await admin("DELETE", `/reports/${copy.id}`);
  expect(await defaults()).toEqual(["PessoasLista"]);
  expect((await admin("DELETE", `/reports/${model.id}`)).body.message).toMatch(/modelos do sistema/);
});

it("a renamed report stays in views and favourites, and takes nobody's name", async () => {
  const [model] = await list();
  const { report } = (await admin("POST", "/reports", { report: { ...model, nome: "Meu", descricao: "Meu" } })).body;
  const { reportView } = (
    await admin("POST", "/report-views", { reportView: { name: "Diretoria", reports_names: ["Meu", model!.nome] } })
  ).body;
  await admin("POST", "/users/preferences", { favoriteReports: ["x", "Meu"] });
  // The name is taken by the model, so the change is refused, and the report is still called "Meu"
  // when the next line renames it.
  expect((await admin("PUT", `/reports/${report.id}`, { report: { ...report, nome: model!.nome } })).status).toBe(400);
  expect((await admin("PUT", `/reports/${report.id}`, { report: { ...report, nome: "Nosso" } })).status).toBe(200);
  // Both searches ask for the same view by name, so only the category can make the difference
  // between 1 and 0.
  const found = async (category: string) =>
    (await admin("POST", "/report-views/list", { category, filter: { main: "Diretoria" } })).body.reportViewList.length;
  expect([await found("pessoas"), await found("Caixa")]).toEqual([1, 0]);
  // The new name stands where the old one stood, so the order of the view is kept. The same goes
  // for the favourites below, where "x" stays as it is.
  expect((await admin("GET", `/report-views/${reportView.id}`)).body.reportView.reports_names).toEqual([
    "Nosso",
    model!.nome,
  ]);
  expect((await admin("GET", "/users/preferences")).body.favoriteReports).toEqual(["x", "Nosso"]);
});

it("replaces no layout unseen that a colleague has drawn meanwhile", async () => {
  const shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  const orgs = { loja: memberOf("loja", "admin") };
  // Both are administrators of the same company, so a refusal below cannot come from missing
  // rights.
  shop.system.users.create({ name: "Bia", email: "bia@x.example", username: "bia", defaultOrgId: "loja", orgs }, "bia");
  const layout = (text: string) => JSON.stringify({ page: { size: "A4" }, content: [{ text }] });
  const [ana, bia] = [shop.as("loja.admin"), shop.as("bia")];
  const report = { nome: "Recibo da Ana", modulo: "caixa", template: layout("") };
  const { report: page } = await shop.call<{ report: ReportJson }>(ana, "POST", "/reports", { report });
  // Lets some milliseconds pass, so that the creation and the first save do not bear the same
  // time.
  await pause(5);
  // Sends the report as the user last saw it, with only the layout changed. Unless told otherwise,
  // that is the first version, as if the page had been open since then.
  const save = (who: Context, text: string, seen = page) =>
    outcome(shop.call(who, "PUT", `/reports/${page.id}`, { report: { ...seen, template: layout(text) } }));
  expect(await save(bia, "Bia")).toBe("done");
  // Ana still sends the version from before Bia's save. The refusal names the colleague and the
  // field, so that she knows what she would have replaced.
  expect(await save(ana, "Ana")).toContain("Bia gravou outro valor em Layout");
  const { report: now } = await shop.call<{ report: ReportJson }>(ana, "GET", `/reports/${page.id}`);
  // The stored layout is still Bia's, so the refused save wrote nothing. Once Ana has read that
  // version, the same save goes through.
  expect([now.template, await save(ana, "Ana", now)]).toEqual([layout("Bia"), "done"]);
  shop.close();
});

it("the designer can save every layout that comes with the system, and whoever has the link reads a view", async () => {
  const layouts = systemReports.filter(({ framework }) => framework === "FRAMEWORK_TYPE_BLOCKS");
  for (const { template } of layouts) {
    const layout = readLayout(template!);
    // Compares the layouts and not their texts, so spacing may differ, but a property lost on the
    // way to text and back would show.
    expect(readLayout(layoutText(layout))).toEqual(layout);
  }
  const body = { reportView: { name: "Vendas", reports_names: [layouts[0]!.nome] } };
  const { id } = (await admin("POST", "/report-views", body)).body.reportView;
  // The cashier may open the view by its id, but not list the views.
  expect([
    (await cashier("GET", `/report-views/${id}`)).status,
    (await cashier("POST", "/report-views/list", {})).status,
  ]).toEqual([200, 403]);
});

it("data go to those who may see the records, under the filter and with its words", async () => {
  const filter = { conditions: [{ fieldName: "address[*].state", operator: "IN", value: "MG" }] };
  // The rows come as JSON text inside the JSON answer, and need a second parse.
  const { reportData } = (await admin("POST", "/reports/data", { datasource: "person", filter })).body;
  const people = JSON.parse(reportData.data) as { address: { state: string }[]; status: string }[];
  expect(people.length).toBeGreaterThan(10);
  // A person can have several addresses, and one in the state is enough for the filter, so the
  // others may lie elsewhere.
  expect(people.every(({ address }) => address.some(({ state }) => state === "MG"))).toBe(true);
  // The filter comes back in words for the reader, with a label in place of the field's path. The
  // status below is a word too, and not the name of an enum value.
  expect(reportData.filter).toBe("UF: MG");
  expect(people[0]!.status).toBe("Ativo");
  // A stored filter says the period by name: it is that of the day on which the report is made.
  const month = {
    conditions: [{ fieldName: "dataHoraFechamento", fieldType: "DATE", operator: "BETWEEN", value: "currentmonth" }],
  };
  // The words give the period as two bounds, the first and the last day of March 2027, so the day
  // on which the report is made must lie in that month.
  const now = (await admin("POST", "/reports/data", { datasource: "pedido", filter: month })).body.reportData;
  expect(now.filter).toMatch(/: a partir de 01\/03\/2027; .+: até 31\/03\/2027$/);
  expect((await cashier("POST", "/reports/data", { datasource: "user" })).status).toBe(403);
  // The report is empty, so the 403 shows that the right counts before the content does.
  expect((await cashier("POST", "/reports", { report: {} })).status).toBe(403);
  // What the cashier may not read is not offered either: the users, refused above, are missing
  // from the list.
  const offered = (await cashier("POST", "/reports/list", { analytic: true })).body.reportList.map(
    ({ datasource }) => datasource,
  );
  expect([offered.includes("person"), offered.includes("user")]).toEqual([true, false]);
});

it("makes files and mails them; a layout that cannot be drawn is refused", async () => {
  const made = (
    await admin("POST", "/reports/generate", {
      reportName: "PessoasLista",
      data: '[{"name":"Ana"}]',
      outputFile: "a.pdf",
    })
  ).body;
  // The file comes as base64. Its first five bytes are the mark with which a PDF begins.
  expect([made.format, Buffer.from(made.result, "base64").subarray(0, 5).toString()]).toEqual([
    "REPORT_FORMAT_PDF",
    "%PDF-",
  ]);
  // The name has no extension; the outbox below shows the file as lista.csv, in keeping with the
  // format.
  const mail = {
    email: "a@b.example",
    subject: "Lista",
    format: "REPORT_FORMAT_CSV",
    fileName: "lista",
    data: '[{"name":"Ana"}]',
    reportName: "PessoasLista",
  };
  expect((await admin("POST", "/reports/send-by-email", mail)).status).toBe(200);
  expect((await admin("POST", "/reports/send-by-email", { ...mail, email: "a" })).status).toBe(400);
  const outbox = await (await fetch(`${gateway.address}/caixa-de-saida`)).text();
  // Takes the file's path from the link in the page. If the mail had not arrived, there would be
  // no match, and the test would fail here.
  const address = /href="(\/api\/outbox-files\/\w+)">lista.csv/.exec(outbox)![1];
  expect(await (await fetch(gateway.address + address)).text()).toContain("Ana");
  // The only block in the layout is empty and names no kind, so the report is refused when it is
  // saved, not when somebody prints it.
  const broken = { report: { nome: "Quebrado", descricao: "x", template: '{"content":[{}]}' } };
  expect((await admin("POST", "/reports", broken)).body.message).toMatch(/não diz o que é/);
});

it("keeps the secrets of data sources to itself, and only reads", async () => {
  const dataSource = {
    name: "ERP antigo",
    type: "DATA_SOURCE_TYPE_REST",
    rest: { headers: { Authorization: "Bearer 123" }, body: "b" },
    database: { connectionString: "postgres://u:segredo@x" },
  };
  const { status, body } = await admin("POST", "/datasources", { dataSource });
  // Searches the whole answer as text, so a secret would be found in whatever field it came back.
  expect([status, JSON.stringify(body)]).toEqual([200, expect.not.stringMatching(/Bearer|segredo/)]);
  expect(JSON.stringify((await admin("POST", "/datasources/list", {})).body)).not.toMatch(/Bearer|segredo/);
  // A forbidden word inside quotes does no harm, and a query may begin with "with" or end in a
  // semicolon. A second statement, an update, and a select that writes into a table are not
  // reading.
  expect(
    [
      "SELECT 'drop' FROM a",
      "with x as (select 1) select * from x;",
      "select 1; drop table a",
      "update a set b=1",
      "select * into b from a",
    ].map(isReading),
  ).toEqual([true, true, false, false, false]);
});

describe("a data source outside", () => {
  const ask = async (id: string, query: string, more = {}) =>
    (await admin("POST", `/datasources/${id}/query`, { query, ...more })).body as unknown as ExecuteQueryResponseJson;

  it("answers queries with parameters, and says why one fails", async () => {
    // The value for :loja travels apart from the text of the query. Twelve rows are counted into
    // one group, so the total is 1 and not 12.
    const sum = "SELECT loja, count(*) AS meses FROM resultados WHERE loja = :loja GROUP BY loja";
    expect(await ask("rede-banco", sum, { parameters: { loja: "Mariana" } })).toMatchObject({
      success: true,
      data: '[{"loja":"Mariana","meses":12}]',
      totalRecords: 1,
    });
    expect((await ask("rede-internet", "loja=Mariana", { limit: 5 })).totalRecords).toBe(5);
    // A failed query is still an ordinary answer, with success set to false and the database's own
    // words in it. A query that would write is answered in the same form.
    expect(await ask("rede-banco", "SELECT x FROM nada")).toMatchObject({
      success: false,
      error: expect.stringContaining("no such table"),
    });
    expect(await ask("rede-banco", "DELETE FROM resultados")).toMatchObject({
      success: false,
      error: expect.stringContaining("só pode ler"),
    });
  });

  it("fills reports for those who may read it, and fails in words when it is down", async () => {
    const asked = { datasource: "rede-banco", reportName: "ResultadosDaRede", filter: {} };
    expect(JSON.parse((await admin("POST", "/reports/data", asked)).body.reportData.data)).toHaveLength(48);
    expect((await cashier("POST", "/reports/data", asked)).status).toBe(403);
    // The deletion is refused while a report draws on the source, and the message names that
    // report.
    expect((await admin("DELETE", "/datasources/rede-banco")).body.message).toContain("ResultadosDaRede");
    await admin("POST", "/public/counterparts", { name: "dados", mode: "down" });
    expect((await admin("POST", "/reports/data", asked)).body.message).toContain("não respondeu");
    // Set back, because the tests after this one use the same gateway.
    await admin("POST", "/public/counterparts", { name: "dados", mode: "ok" });
  });

  it("ends a query that never would", async () => {
    // A source of its own with a short time limit, so that the test need not wait long for the
    // query to be ended.
    const { id } = (
      (
        await admin("POST", "/datasources", {
          dataSource: {
            name: "Rede apressada",
            type: "DATA_SOURCE_TYPE_DATABASE",
            active: true,
            database: { connectionString: PLAYED_DATABASE, connectionTimeout: 1 },
          },
        })
      ).body as unknown as CreateDataSourceResponseJson
    ).dataSource!;
    // The recursion has no condition that stops it, so the count would never be finished. It is a
    // reading query, so only the time limit can end it.
    expect(
      (await ask(id!, "WITH RECURSIVE a AS (SELECT 1 AS n UNION ALL SELECT n + 1 FROM a) SELECT count(*) FROM a"))
        .error,
    ).toContain("demorou demais");
  });
});

it("answers one page at the printing host, whatever is asked there", async () => {
  const { port } = new URL(gateway.address);
  const answer = (path: string) =>
    new Promise<[number, string]>((resolve) => {
      // Connects to the local machine and gives the printing host only in the header, so its name
      // need not be resolved.
      request({ port, path, headers: { Host: `impressao.localhost:${port}` } }, (response) => {
        let text = "";
        response.on("data", (part) => (text += part)).on("end", () => resolve([response.statusCode!, text]));
      }).end();
    });
  const [status, page] = await answer("/");
  expect([status, page]).toEqual([200, expect.stringContaining("orbiva:print:ready")]);
  // Even a path of the API gets the same page: at this host the path makes no difference.
  expect((await answer("/api/health"))[1]).toBe(page);
});
