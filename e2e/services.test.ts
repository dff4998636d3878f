import assert from "node:assert/strict";
import { it } from "vitest";
import { desktop, password, useSystem, user } from "./system.ts";

const system = useSystem();
let session: Record<string, string>;

async function call(verb: string, path: string, body: object = {}) {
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

async function signInToApi() {
  const { token, defaultOrgId } = await call("POST", "/users/login", { username: user, password });
  session = { Token: token, "Grpc-Metadata-tenant": defaultOrgId };
}

it("bills the hours of a day once, though the answer gets lost", async () => {
  await signInToApi();
  const { servicoList } = await call("POST", "/servicos/list", { filter: { main: "Hora técnica" } });
  await call("PUT", "/servicos", { id: servicoList[0].id, servico: { ...servicoList[0], valorUnitario: 90 } });
  const { pedido } = await call("POST", "/pedidos", { pedido: { tipo: "os", os: { numeroSerie: "JORNADA-1" } } });
  const at = (hour: string) => `2026-11-16T${hour}:00-03:00`;
  const { rdo } = await call("POST", "/rdo", {
    rdo: {
      pedidoId: pedido.id,
      dataExecucao: at("12:00"),
      equipe: ["Davi", "Eva"].map((pessoaNome) => ({
        pessoaNome,
        entrada: at("08:00"),
        saida: at("19:00"),
        intervaloMinutos: 60,
      })),
    },
  });

  const page = await system.signIn({ ...desktop, path: "/rdo" });
  await page.getByRole("row").filter({ hasText: rdo.codigo }).dblclick();
  await page.getByRole("button", { name: "Sugerir horas" }).click();
  await page.getByText("50% 04:00").waitFor();
  await page.getByRole("button", { name: "Finalizar" }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "Finalizar" }).click();
  await page.getByText("Relatório finalizado.").waitFor();

  await page.goto(`${system.url}/ordens-servico`);
  await page
    .getByRole("row")
    .filter({ hasText: String(pedido.numero) })
    .first()
    .dblclick();
  // The open page of all reports has a tab of the same name.
  await page.locator(".crud-detail").getByRole("tab", { name: "Relatórios diários" }).click();
  await page.route(
    "**/api/rdo/lancamentos",
    async (route) => {
      await route.fetch();
      await route.abort();
    },
    { times: 1 },
  );
  const post = page.getByRole("button", { name: "Lançar horas na OS" });
  await post.dblclick();
  await page.getByText("4 item(ns) de serviço incluído(s)").waitFor();
  const total = async () => (await call("GET", `/pedidos/${pedido.id}`)).pedido.valorTotal;
  assert.equal(await total(), 1980);

  await page.getByRole("button", { name: "Desfazer" }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "Desfazer" }).click();
  await page.getByText("Lançamento desfeito").waitFor();
  assert.equal((await total()) ?? 0, 0);
  await post.click();
  await page.getByText("R$ 1.980,00").first().waitFor();
  assert.equal(await total(), 1980);
});

it("changes 60 services at once, after their number was typed", async () => {
  await signInToApi();
  await call("POST", "/servicos/importa", {
    servicos: Array.from({ length: 60 }, (_, index) => ({
      nome: `Lote ${index + 1}`,
      tributacao: { codigoNbs: "123456789" },
    })),
  });
  const page = await system.signIn({ ...desktop, path: "/servicos" });
  await page.getByRole("button", { name: "Opções" }).click();
  await page.getByText("Alteração conjunta").click();
  await page.getByRole("button", { name: "Escolher na lista" }).click();
  const picker = page.getByRole("dialog", { name: "Escolher serviços" });
  await picker.getByLabel("Buscar na lista").fill("Lote");
  await picker.getByText("60 registros").waitFor();
  await picker.getByRole("checkbox").first().click();
  await picker.getByRole("button", { name: "Adicionar 60" }).click();
  await page.getByLabel("CNAE").fill("9511-8/00");
  await page.getByRole("button", { name: "Alterar serviços" }).click();
  await page.getByLabel("Quantidade de serviços").fill("60");
  await page.getByRole("button", { name: "Alterar", exact: true }).click();
  await page.getByText("60 serviços alterados com sucesso!").waitFor();
  const { servicoList } = await call("POST", "/servicos/list", { filter: { main: "Lote", limit: 100 } });
  const changed = servicoList.filter(
    ({ tributacao }: { tributacao: Record<string, string> }) =>
      tributacao.cnaeCodigo === "9511800" && tributacao.codigoNbs === "123456789",
  );
  assert.equal(changed.length, 60);
});

it("keeps the company's own fields of a service order", async () => {
  const page = await system.signIn({ ...desktop, path: "/ordens-servico" });
  await page.getByRole("button", { name: "Incluir" }).click();
  await page.getByLabel("Ocasião").click();
  await page.getByRole("option", { name: "Presente" }).click();
  await page.getByRole("button", { name: "Salvar", exact: true }).click();
  const heading = page.getByRole("heading", { name: /^Ordem de Serviço \d+/ });
  const [number] = /\d+/.exec(await heading.innerText())!;
  await page.goto(`${system.url}/ordens-servico`);
  await page.getByRole("row").filter({ hasText: number }).first().dblclick();
  await heading.waitFor();
  assert.equal(await page.getByLabel("Ocasião").inputValue(), "Presente");
});

it("keeps what was typed about a watch when its repair is paid at once", async () => {
  const page = await system.signIn({ ...desktop, path: "/ordens-servico" });
  await page.getByRole("button", { name: "Incluir" }).click();
  const service = page.getByPlaceholder("Digite o serviço e Enter");
  await service.fill("Hora técnica");
  await page.getByRole("option").first().click();
  await page.getByRole("button", { name: "Adicionar", exact: true }).click();
  await page.getByRole("tab", { name: "Serviços 1" }).waitFor();
  await page.getByLabel("Defeito reclamado").click();
  await page.keyboard.type("Atrasa");
  await page.keyboard.press("F2");
  await page.getByRole("dialog").getByRole("button", { name: "Finalizar" }).click();
  await page.getByRole("button", { name: "Não", exact: true }).click();
  await page.getByText("FECHADO").filter({ visible: true }).first().waitFor();
  assert.equal(await page.getByRole("button", { name: "Salvar", exact: true }).count(), 0);
  assert.equal(await page.getByLabel("Defeito reclamado").inputValue(), "Atrasa");
});
