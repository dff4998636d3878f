/*
 * Takes transport documents and state tax guides from entry to authorisation: manifests, freight
 * documents, guides, correction letters and the public link of a manifest. Records that are only a
 * precondition are made through the API with call, while the behaviour under test goes through the
 * browser; the API is then asked again for what was really stored. Several tests double-click or
 * lose an answer on purpose and then count the records. The API session is shared by the whole
 * file, and the mode given to a counterpart outlives the step that sets it.
 */
import assert from "node:assert/strict";
import { it } from "vitest";
import type { Locator, Page } from "playwright-core";
import { desktop, password, useSystem, user } from "./system.ts";

const system = useSystem();
/**
 * Filled by the first call that needs it and kept for the rest of the file.
 */
let session: Record<string, string> = {};

/**
 * Sends one API request and returns its parsed body, signing in first when there is no session
 * yet. It fails on any status but 200, so it cannot be used to test a refusal.
 */
async function call(verb: string, path: string, body: object = {}, org = "") {
  // Signing in goes through this same function. The test on the path keeps that inner call from
  // signing in again without end.
  if (!session.Token && path !== "/users/login") {
    const { token, defaultOrgId } = await call("POST", "/users/login", { username: user, password });
    session = { Token: token, "Grpc-Metadata-tenant": defaultOrgId };
  }
  // The order matters: an org that was passed is spread last and so replaces the default tenant of
  // the session, for this request alone.
  const headers = { "content-type": "application/json", ...session, ...(org && { "Grpc-Metadata-tenant": org }) };
  // fetch throws when a GET carries a body, so the body is added for the other verbs only.
  const answer = await fetch(`${system.url}/api${path}`, {
    method: verb,
    headers,
    ...(verb !== "GET" && { body: JSON.stringify(body) }),
  });
  // The body is read before the status is checked, so that a failure can show what the server
  // answered.
  const result = await answer.json();
  assert.equal(answer.status, 200, `${verb} ${path}: ${JSON.stringify(result)}`);
  return result;
}
/**
 * Sets how the named counterpart answers from now on, such as "silent" or "ok". A test that
 * changes it has to set it back.
 */
const authority = (name: string, mode: string) => call("POST", "/public/counterparts", { name, mode });

/**
 * Takes the first match in page order, so pass a dialog or panel as the place when the same
 * caption stands in several. With a RegExp, exact has no effect.
 */
const button = (place: Page | Locator, name: string | RegExp) =>
  place.getByRole("button", { name, exact: true }).first();
/**
 * Waits until the report has gone, so that it neither covers the page nor matches a later search
 * for a dialog.
 */
const closeReport = async (page: Page, name: RegExp) => {
  const report = page.getByRole("dialog", { name });
  await report.getByRole("button", { name: "Fechar" }).click();
  await report.waitFor({ state: "detached" });
};

/** A place is a state with its city, which the list of that state has. */
async function place(page: Page, section: Locator, uf: string, city: string, caption: string) {
  // The state is chosen before the city, since the city is picked from the list of that state.
  // last() takes the UF field furthest down in the section.
  await section.getByLabel("UF", { exact: true }).last().fill(uf);
  await page.getByRole("option", { name: uf, exact: true }).click();
  await section.getByLabel(caption, { exact: true }).fill(city);
  await page.getByRole("option", { name: city, exact: true }).click();
}

const manifestsOf = async (placa: string) =>
  (await call("POST", "/mdfe/list", { placa })).mdfeList as Record<string, string>[];

it("sends a vehicle off once, and lets it go again when its trip is closed", async () => {
  // Two authorised notes must exist beforehand. Their totals are kept to check the cargo value of
  // the manifest.
  const { nfeList } = await call("POST", "/nfe/list", { situacoes: ["AUTORIZADA"], filter: { limit: 2 } });
  const [first, second] = nfeList as { chave: string; total: number }[];
  const page = await system.signIn({ ...desktop, path: "/mdfe" });
  await button(page, "Incluir").click();
  await page.getByRole("heading", { name: /Pendências/ }).waitFor();

  // What is missing leads to where it is mended.
  await button(page, "Nenhum condutor informado").click();
  await page.getByLabel("Nome", { exact: true }).fill("Geraldo Nunes");
  await page.getByLabel("CPF", { exact: true }).fill("529.982.247-25");
  await button(page, "Incluir condutor").click();
  await page.getByText("529.982.247-25").waitFor();
  await page.getByRole("tab", { name: /Veículo/ }).click();
  await page.getByLabel("Placa", { exact: true }).fill("JRN1A23");
  // Each caption is filled and then its option chosen by the very same text, so the texts must
  // match the lists letter for letter.
  for (const [caption, text] of [
    ["UF", "MG"],
    ["Tipo de rodado", "Truck"],
    ["Carroceria", "Fechada (baú)"],
  ] as const) {
    await page
      .getByRole("tabpanel", { name: /Veículo/ })
      .getByLabel(caption, { exact: true })
      .first()
      .fill(text);
    await page.getByRole("option", { name: text, exact: true }).click();
  }
  await page.getByLabel("Tara (KG)").fill("7500");
  await page.getByRole("tab", { name: /Carga/ }).click();
  // With this on, nobody types the cargo value: it must come out as the sum of the two notes,
  // which is compared after authorisation.
  await page.getByText("Somar valor e peso dos documentos vinculados").click();
  await page.getByLabel("Peso bruto total").fill("120");

  await page.getByRole("tab", { name: /Viagem/ }).click();
  await place(page, page.locator("[data-section=carregamentos]"), "MG", "Belo Horizonte", "Cidade");
  await button(page, "Incluir local").click();
  const unloading = page.locator("[data-section=descarregamentos]");
  await place(page, unloading, "SP", "São Paulo", "Cidade da entrega");
  await button(page, "Incluir cidade").click();
  const key = page.getByLabel("Chave de acesso", { exact: true });
  // The first key is entered again at the end. That third entry must be met with the message that
  // the document is already linked.
  for (const { chave } of [first!, second!, first!]) {
    await key.fill(chave);
    await key.press("Enter");
  }
  const twice = page.getByRole("alertdialog").filter({ hasText: "Documento já vinculado" });
  await button(twice, "OK").click();
  await twice.waitFor({ state: "detached" });

  // Pressed twice in quick succession on purpose; the list afterwards must hold one manifest for
  // this plate.
  await button(page, "Transmitir").dblclick();
  await page.getByText("MDF-e autorizado com sucesso!").waitFor();
  await closeReport(page, /^MDF-e \d+/);
  const [out, ...others] = await manifestsOf("JRN1A23");
  assert.equal(others.length, 0);
  assert.equal(out!.situacao, "AUTORIZADO");
  // Adding decimals in floating point can leave a tail, as 0.1 + 0.2 gives 0.30000000000000004, so
  // the sum is rounded to cents before it is compared.
  assert.equal(Number(out!.valorCarga), Math.round((first!.total + second!.total) * 100) / 100);

  // The next trip lacks its cargo alone.
  await button(page, "Clonar").click();
  await button(page.getByRole("alertdialog"), "Sim").click();
  // The copy keeps the vehicle, the driver and the loading place. Two open points remain, and the
  // steps below fill in just the unloading city, one note and the weight.
  await page.getByRole("heading", { name: "Pendências (2)" }).waitFor();
  await place(page, unloading, "SP", "São Paulo", "Cidade da entrega");
  await button(page, "Incluir cidade").click();
  await key.fill(second!.chave);
  await key.press("Enter");
  await page.getByRole("tab", { name: /Carga/ }).click();
  await page.getByLabel("Peso bruto total").fill("40");
  await button(page, "Transmitir").click();
  // The same plate still has an open manifest, so this one is refused. The refusal has to offer
  // the way out, which is to close the other.
  await page
    .getByText(/Rejeicao 611/)
    .first()
    .waitFor();
  await button(page, "Encerrar o manifesto em aberto").click();
  const closing = page.getByRole("dialog", { name: "Encerrar manifesto em aberto" });
  // The dialog must come already filled with the key of the first manifest, not of the one on
  // screen.
  assert.equal(await closing.getByLabel("Chave de acesso").inputValue(), out!.chave);
  await button(closing, "Encerrar").click();
  await closing.waitFor({ state: "detached" });
  // Closing the old trip does not send the new one, so it is transmitted again here.
  await button(page, "Transmitir").click();
  await page.getByText("MDF-e autorizado com sucesso!").last().waitFor();
  await closeReport(page, /^MDF-e \d+/);
  // Sorted, so that the order in which the list comes does not matter.
  const states = (await manifestsOf("JRN1A23")).map(({ situacao }) => situacao).sort();
  assert.deepEqual(states, ["AUTORIZADO", "ENCERRADO"]);
});

it("issues the freight that stands on the screen, which its manifest finds by key", async () => {
  // Sender and recipient are made through the API, both at once. The screen later finds them by
  // these names, so the names must stay the same in both places.
  const people = await Promise.all(
    (
      [
        ["Torrefação do Frete", "11444777000161"],
        ["Mercearia do Frete", "11222333000262"],
      ] as const
    ).map(([name, cpfCnpj]) =>
      call("POST", "/pessoas", {
        person: {
          name,
          cpfCnpj,
          address: [
            {
              zipCode: "30112010",
              address: "Rua Pernambuco",
              number: "1",
              neighborhood: "Savassi",
              city: "Belo Horizonte",
              cityCode: "3106200",
              state: "MG",
            },
          ],
        },
      }),
    ),
  );
  assert.equal(people.length, 2);
  const page = await system.signIn({ ...desktop, path: "/cte" });
  await button(page, "Incluir").click();
  await page.getByLabel("CFOP", { exact: true }).fill("5353");
  await page.getByRole("option").filter({ hasText: "5353" }).first().click();
  const trip = page.getByRole("tabpanel", { name: "Prestação" });
  // The tab has two UF fields with the same caption. The index from entries() picks 0 for the
  // start of the transport and 1 for its end.
  for (const [index, caption] of ["Início do transporte", "Fim do transporte"].entries()) {
    await trip.getByLabel("UF", { exact: true }).nth(index).fill("MG");
    await page.getByRole("option", { name: "MG", exact: true }).click();
    await trip.getByLabel(caption, { exact: true }).fill("Belo Horizonte");
    await page.getByRole("option", { name: "Belo Horizonte", exact: true }).click();
  }
  for (const [caption, name] of [
    ["Remetente", "Torrefação do Frete"],
    ["Destinatário", "Mercearia do Frete"],
  ] as const) {
    await trip.getByLabel(caption, { exact: true }).fill(name);
    await page.getByRole("option").filter({ hasText: name }).first().click();
  }
  await page.getByRole("tab", { name: "Carga e valores" }).click();
  await page.getByLabel("Produto predominante").fill("Café");
  await page.getByLabel("Peso total (KG)").fill("120");
  await page.getByLabel("RNTRC").fill("12345678");
  const load = page.getByRole("tabpanel", { name: "Carga e valores" });
  // The three parts add up to 700 + 45 + 55 = 800, the value of the service expected after
  // issuing.
  for (const [type, value] of [
    ["Frete valor", "700"],
    ["Pedágio", "45"],
    ["Coleta", "55"],
  ] as const) {
    await button(load, "Incluir").click();
    const row = page.getByRole("dialog", { name: /Componente do valor/ });
    await row.getByRole("combobox", { name: "Tipo" }).fill(type);
    await page.getByRole("option", { name: type, exact: true }).click();
    await row.getByLabel("Valor", { exact: true }).fill(value);
    await button(row, "Salvar").click();
    // The new line must be in the grid before the next round opens the dialog again.
    await load.getByRole("gridcell", { name: type }).waitFor();
  }
  await page.getByRole("tab", { name: /Documentos/ }).click();
  const documents = page.getByRole("tabpanel", { name: /Documentos/ });
  await button(documents, "Incluir").click();
  const { nfeList } = await call("POST", "/nfe/list", { situacoes: ["AUTORIZADA"], filter: { limit: 1 } });
  const reference = page.getByRole("dialog", { name: /CT-e de referência/ });
  await reference.getByRole("textbox", { name: "Chave" }).fill(nfeList[0].chave);
  await button(reference, "Salvar").click();
  await reference.waitFor({ state: "detached" });

  // Typed just before the button is pressed, it goes along; the answer gets lost, and nothing is issued twice.
  await page.getByRole("tab", { name: "Carga e valores" }).click();
  // The field is clicked and filled but not left, so the value is still fresh when the issue
  // button is pressed.
  await page.getByLabel("Valor da carga").click();
  await page.getByLabel("Valor da carga").fill("1640");
  // The first request to issue is carried out by the server and its answer dropped. With times: 1
  // the handler then steps aside, and later requests pass.
  await page.route(
    "**/api/cte/*/emitir",
    async (route) => {
      await route.fetch();
      await route.abort();
    },
    { times: 1 },
  );
  await button(page, "Emitir").dblclick();
  await closeReport(page, /^CT-e \d+/);
  const { cteList } = await call("POST", "/cte/list", { main: "Torrefação do Frete" });
  // Neither the double click nor the lost answer may leave a second document behind.
  assert.equal(cteList.length, 1);
  const [cte] = cteList;
  // 800 is the sum of the three parts, and 1640 shows that the value typed last went along.
  assert.deepEqual([cte.situacao, cte.valorPrestacao, cte.valorCarga], [3, 800, 1640]);

  // The manifest names the freight by its key alone, so the page has to find the document from
  // that.
  const { mdfe } = await call("POST", "/mdfe", {
    mdfe: {
      serie: 1,
      ufCarregamento: "MG",
      ufDescarregamento: "MG",
      descarregamentos: [{ uf: "MG", municipio: "Contagem", municipioCodigo: "3118601", ctes: [{ chave: cte.chave }] }],
    },
  });
  await page.goto(`${system.url}/mdfe?id=${mdfe.id}`);
  // The button shows the key in groups of four: 12345678 becomes "1234 5678". The lookahead asks
  // for one more character, so no space is left at the end.
  await page.getByRole("button", { name: cte.chave.replace(/(.{4})(?=.)/g, "$1 ") }).click();
  await page.getByRole("dialog", { name: "CT-e" }).getByText("Protocolo").first().waitFor();
});

it("pays another state once: the guide of a note asks for what the state wants, and is the same when asked for again", async () => {
  // The guide is made without the key of a note, which is what the first attempt to issue must be
  // refused for.
  const { gnre } = await call("POST", "/gnre", {
    gnre: {
      ufFavorecida: "SC",
      itens: [{ receita: "100102", valores: [{ tipo: "11", valor: 50 }], dataVencimento: new Date().toISOString() }],
    },
  });
  const page = await system.signIn({ ...desktop, path: `/gnre?id=${gnre.id}` });
  const issue = async () => {
    await button(page, "Emitir guia").click();
    await button(page.getByRole("alertdialog"), "Sim").click();
  };
  await issue();
  const refusal = page.getByRole("alertdialog").filter({ hasText: "Guia rejeitada" });
  await refusal.getByText(/Chave de Acesso da NF-e/).waitFor();
  await button(refusal, "OK").click();
  // The field that the refusal named is now looked for on the form, so its caption has to begin
  // with the same words.
  const asked = page.getByRole("textbox", { name: /^Chave de Acesso da NF-e/ });
  await asked.click();
  // Forty-four digits, the length of an NF-e access key.
  await asked.fill("3".repeat(44));
  // Set before the second attempt, so that the guide is sent but its result stays open and the
  // page reports it as still processing.
  await authority("gnre", "silent");
  await issue();
  await page
    .getByText(/ainda está processando/)
    .first()
    .waitFor();
  // Answers come again from here on. Without this the receipt would stay open, and later tests
  // would meet the silent counterpart too.
  await authority("gnre", "ok");
  await button(page, "Consultar recibo").click();
  // The payment line has four blocks of eleven digits, each with a check digit after a hyphen: 48
  // digits in all.
  await page
    .getByRole("code")
    .filter({ hasText: /^\d{11}-\d \d{11}-\d \d{11}-\d \d{11}-\d$/ })
    .waitFor();
  await page.getByRole("img", { name: "Código de barras da guia" }).waitFor();
});

it("makes the guide of a sale to a consumer elsewhere, who pays what his state is owed", async () => {
  // Everything this test makes belongs to this second company, so each call names it; without the
  // name it would go to the default tenant.
  const org = "serra-azul-automacao";
  const { produto } = await call(
    "POST",
    "/produtos",
    { produto: { nome: "Notebook da jornada", valorUnitario: 1000, un: "UN", ncm: "84713012", situacao: "ATIVO" } },
    org,
  );
  const pessoa = {
    nome: "Marta Schmitt",
    cpfCnpj: "52998224725",
    endCep: "88010400",
    endEndereco: "Rua Felipe Schmidt",
    endNumero: "10",
    endBairro: "Centro",
    endCidade: "Florianópolis",
    endCidadeCod: "4205407",
    endUf: "SC",
  };
  const { nfe } = await call(
    "POST",
    "/nfe",
    { nfe: { naturezaOperacao: "VENDA", tipoOperacao: "s", finalidadeEmissao: "nor", pessoa } },
    org,
  );
  // The product goes into the note before it is issued, since the guide is worked out from that
  // sale.
  await call(
    "POST",
    "/nfe/produtos",
    { nfeId: nfe.id, produto: { produtoId: produto.id, quantidade: 1, valorUnitario: 1000 } },
    org,
  );
  await call("POST", `/nfe/${nfe.id}/emitir`, {}, org);

  const page = await system.signIn();
  await page.getByRole("button", { name: /^Empresa:/ }).click();
  await page.getByRole("menuitemradio", { name: "Serra Azul Automação" }).click();
  // The button must show the new company before the page moves on, or the note would be opened
  // under the old one.
  await page.getByRole("button", { name: /^Empresa: Serra Azul Automação/ }).waitFor();
  await page.goto(`${system.url}/nfe?id=${nfe.id}`);
  await page.getByText("AUTORIZADA", { exact: true }).last().waitFor();
  const lines: string[] = [];
  // The first round issues the guide with a double click; the second only opens the dialog again.
  // Both must show the same payment line.
  for (const _ of ["first", "again"]) {
    await page.getByRole("button", { name: "Opções" }).last().click();
    await page.getByText("Gerar guia GNRE").click();
    const dialog = page.getByRole("dialog", { name: "Guia GNRE da nota" });
    await dialog.getByText("R$ 50,00").waitFor();
    // lines is empty in the first round only, so the guide is asked for just once from here.
    if (!lines.length) await button(dialog, "Emitir no Portal GNRE").dblclick();
    lines.push((await dialog.getByRole("code").first().textContent())!);
    await button(dialog, "Fechar").click();
    await dialog.waitFor({ state: "detached" });
  }
  assert.equal(lines[0], lines[1]);
  // One guide in this company, in spite of the double click and the second visit. The guide of the
  // earlier test was made under the default tenant and does not count here.
  assert.equal((await call("POST", "/gnre/list", {}, org)).total, 1);
});

it("starts the second letter of a note with the text of the first", async () => {
  const { nfeList } = await call("POST", "/nfe/list", { situacoes: ["AUTORIZADA"], filter: { limit: 1 } });
  const page = await system.signIn({ ...desktop, path: `/nfe?id=${nfeList[0].id}` });
  await page.getByRole("tab", { name: "Carta de correção" }).click();
  const letters = page.getByRole("tabpanel", { name: "Carta de correção" });
  await button(letters, "Incluir").click();
  const text = "O volume correto é de 3 caixas";
  const field = page.getByRole("textbox", { name: "Correção" });
  await field.fill(text);
  await button(page, "Enviar à SEFAZ").click();
  await page.getByText("CC-e emitida com sucesso!").waitFor();
  await closeReport(page, /^Impressão$/);
  await page.keyboard.press("Escape");
  // Every dialog has to be gone, so that the text found next belongs to the new letter and not to
  // the first.
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await button(letters, "Incluir").click();
  // What a textarea holds is a property and not text on the page, so it is read in the browser,
  // again and again until one of them has the wanted text.
  await page.waitForFunction(
    (wanted) => [...document.querySelectorAll("textarea")].some(({ value }) => value === wanted),
    text,
  );
});

it("shows a manifest behind its link to whoever waits for the goods, and that one alone", async () => {
  const { mdfeList } = await call("POST", "/mdfe/list", { situacao: ["AUTORIZADO"], filter: { limit: 1 } });
  // Sending the manifest returns the public link. The list must not be empty, or the first entry
  // would be missing here.
  const { publicDownloadLink } = await call("POST", `/mdfe/${mdfeList[0].id}/enviar`, {
    email: "portaria@destino.example",
  });
  // Only the path of the link is used, so that it opens on the system under test whatever host the
  // link names. No sign-in comes before it.
  const page = await system.open(new URL(publicDownloadLink).pathname);
  await page.getByText(mdfeList[0].chave).waitFor();
  // The wait for the download starts before the click; the other way round, a quick download could
  // be missed.
  const [file] = await Promise.all([page.waitForEvent("download"), button(page, "Baixar XML").click()]);
  assert.match(file.suggestedFilename(), /\.xml$/);
  // A made-up link must show the notice in place of a manifest.
  await page.goto(`${system.url}/manifesto/outro`);
  await page.getByText(/Este link não vale mais/).waitFor();
});
