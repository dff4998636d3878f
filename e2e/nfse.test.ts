import assert from "node:assert/strict";
import { it } from "vitest";
import type { Page } from "playwright-core";
import { desktop, password, useSystem, user } from "./system.ts";

const system = useSystem();
let session: Record<string, string> = {};

async function call(verb: string, path: string, body: object = {}) {
  if (!session.Token && path !== "/users/login") {
    const { token, defaultOrgId } = await call("POST", "/users/login", { username: user, password });
    session = { Token: token, "Grpc-Metadata-tenant": defaultOrgId };
  }
  const headers = { "content-type": "application/json", ...session };
  const answer = await fetch(`${system.url}/api${path}`, {
    method: verb,
    headers,
    ...(verb !== "GET" && { body: JSON.stringify(body) }),
  });
  const result = await answer.json();
  assert.equal(answer.status, 200, `${verb} ${path}: ${JSON.stringify(result)}`);
  return result;
}
const cityHall = (mode: string, more: object = {}) =>
  call("POST", "/public/counterparts", { name: "nfse", mode, ...more });
const notesFor = async (main: string) =>
  (await call("POST", "/nfse/list", { filter: { main, limit: 50 } })).nfseList as Record<string, string>[];

async function begin(page: Page, cliente: string, quantity: string) {
  await page.getByRole("button", { name: "Incluir", exact: true }).first().click();
  await page.getByLabel("Tomador", { exact: true }).fill(cliente);
  await page.getByRole("option").filter({ hasText: cliente }).first().click();
  await page.getByText("Nota salva").first().waitFor();
  await page.getByRole("button", { name: "Incluir serviço" }).click();
  const dialog = page.getByRole("dialog", { name: "Serviço da NFS-e" });
  await dialog.getByLabel("Serviço", { exact: true }).fill("Hora técnica");
  await page.getByRole("option").filter({ hasText: "Hora técnica" }).first().click();
  await dialog.getByLabel("Quantidade").fill(quantity);
  await dialog.getByRole("button", { name: "Salvar serviço" }).click();
  await dialog.waitFor({ state: "detached" });
}

async function customer(name: string, cpfCnpj: string) {
  const address = [
    {
      zipCode: "30112010",
      address: "Rua Pernambuco",
      number: "1",
      neighborhood: "Savassi",
      city: "Belo Horizonte",
      cityCode: "3106200",
      state: "MG",
    },
  ];
  await call("POST", "/pessoas", { person: { name, cpfCnpj, address, tags: [{ value: "customer" }] } });
}

it("notes a service once, though the answer is lost and the button pressed again; then the note is replaced", async () => {
  await customer("Oficina Jornada Única", "11444777000161");
  const page = await system.signIn({ ...desktop, path: "/nfse" });
  await begin(page, "Oficina Jornada Única", "2");
  await page.route(
    "**/api/nfse/emitir",
    async (route) => {
      await route.fetch();
      await route.abort();
    },
    { times: 1 },
  );
  const emit = page.getByRole("button", { name: "Emitir", exact: true });
  await emit.dblclick();
  await page.getByText("NFS-e autorizada com sucesso").waitFor();
  await page
    .getByRole("dialog", { name: /^NFS-e \d+/ })
    .getByRole("button", { name: "Fechar" })
    .click();
  const [note, ...others] = await notesFor("Oficina Jornada Única");
  assert.equal(others.length, 0);
  assert.equal(note!.situacao, "SITUACAO_AUTORIZADA");

  // What was drafted and left changes nothing.
  const open = async () => {
    await page.getByRole("button", { name: "Opções" }).last().click();
    await page.getByText("Substituir", { exact: true }).click();
    return page.getByRole("dialog", { name: /^Substituir a NFS-e/ });
  };
  const draft = await open();
  await draft
    .getByRole("button", { name: /Hora técnica/ })
    .first()
    .click();
  const item = page.getByRole("dialog", { name: "Serviço da NFS-e" });
  await item.getByLabel("Quantidade").fill("3");
  await item.getByRole("button", { name: "Salvar serviço" }).click();
  await draft.getByText("R$ 330,00").first().waitFor();
  await draft.getByLabel("Motivo").fill("Motivo curto!!");
  assert.ok(await draft.getByRole("button", { name: "Substituir", exact: true }).isDisabled());
  await draft.getByLabel("Motivo").fill("Foram três horas, e não duas");
  await draft.getByRole("button", { name: "Substituir", exact: true }).click();
  await page.getByText(/substituída com sucesso! Nova NFS-e Nº \d+ gerada\./).waitFor();
  const list = await notesFor("Oficina Jornada Única");
  assert.deepEqual(list.map(({ situacao, total }) => [situacao, total]).sort(), [
    ["SITUACAO_AUTORIZADA", 330],
    ["SITUACAO_SUBSTITUIDA", 220],
  ]);
});

it("follows a slow city hall while the user goes on, and names the note", async () => {
  await customer("Clínica Resposta Tardia", "11222333000262");
  const page = await system.signIn({ ...desktop, path: "/nfse" });
  await begin(page, "Clínica Resposta Tardia", "1");
  await cityHall("silent");
  await page.getByRole("button", { name: "Emitir", exact: true }).click();
  await page.getByText("A prefeitura ainda está processando a nota.").first().waitFor();
  await cityHall("ok");
  await page.getByRole("button", { name: "Incluir", exact: true }).first().click();
  await page.getByText(/NFS-e \d+ de Clínica Resposta Tardia autorizada com sucesso/).waitFor();
  assert.equal(await page.getByLabel("Tomador", { exact: true }).inputValue(), "");
  assert.equal((await notesFor("Clínica Resposta Tardia")).length, 1);
});

it("cancels a mixed sale with both of its notes after one question", async () => {
  await customer("Refrigeração Venda Mista", "22333444000181");
  const first = async (path: string, list: string, main: string) =>
    (await call("POST", path, { filter: { main, limit: 1 } }))[list][0];
  const person = await first("/pessoas/list", "personList", "Refrigeração Venda Mista");
  const product = await first("/produtos/list", "produtoList", "Café da casa");
  const work = await first("/servicos/list", "servicoList", "Hora técnica");
  const { pedido } = await call("POST", "/pedidos", {
    pedido: {
      tipo: "ped",
      pessoa: {
        id: person.id,
        nome: person.name,
        cpfCnpj: person.cpfCnpj,
        endCep: "30112010",
        endEndereco: "Rua Pernambuco",
        endNumero: "1",
        endBairro: "Savassi",
        endCidade: "Belo Horizonte",
        endCidadeCodigo: "3106200",
        endUf: "MG",
      },
    },
  });
  const line = { quantidade: 1, valorUnitario: 84.35 };
  await call("POST", `/pedidos/${pedido.id}/produtos`, {
    productId: "a1",
    product: { ...line, produtoId: product.id, produtoNome: product.nome },
  });
  await call("POST", `/pedidos/${pedido.id}/servicos`, {
    serviceId: "b1",
    service: { ...line, servicoId: work.id, servicoNome: work.nome },
  });
  for (const tipo of ["nfe", "nfse"]) await call("POST", "/pedidos/gera-nf", { ids: [pedido.id], tipo });

  const page = await system.signIn({ ...desktop, path: `/pedidos?id=${pedido.id}` });
  await page.getByRole("tab", { name: "Notas emitidas" }).waitFor();
  await page.getByRole("button", { name: "Opções" }).last().click();
  await page.getByText("Cancelar pedido", { exact: true }).click();
  await page.getByText("Cancelar pedido", { exact: true }).click();
  await page.getByLabel(/^Motivo/).fill("Cliente desistiu");
  await page.keyboard.press("Enter");
  await page.getByText(/^Com a venda também são canceladas a NF-e \d+ \(SEFAZ\) e a NFS-e \d+/).waitFor();
  await page.getByRole("button", { name: "Cancelar a venda e as notas" }).click();
  await page.getByText("cancelado com sucesso").waitFor();
  const { pedido: after } = await call("GET", `/pedidos/${pedido.id}`);
  assert.deepEqual(
    [after.situacao, after.nfeSituacao, after.nfseSituacao, after.cancelamentoMotivo],
    ["CANCELADO", "CANCELADA", "CANCELADA", "Cliente desistiu"],
  );
});
