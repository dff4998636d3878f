// The first days in the system, and what comes back to people later: lessons, changed terms, mailings.
import assert from "node:assert/strict";
import { test } from "vitest";
import type { Page } from "playwright-core";
import type { AuthLoginResponseJson } from "#schema/user/auth_pb.js";
import { password, phone, user, useSystem } from "./system.ts";

const system = useSystem();

/** Calls of the first user, who also works for the maker. */
async function api(verb: string, path: string, body?: object, org = "serra-azul", token = "") {
  const answer = await fetch(`${system.url}/api${path}`, {
    method: verb,
    headers: { token, "Grpc-Metadata-tenant": org },
    body: body && JSON.stringify(body),
  });
  // The message is built even when the status is 200, and a body can be read only once. Reading a
  // clone leaves the original for the json() call that follows.
  assert.equal(answer.status, 200, await answer.clone().text());
  return answer.json();
}
const signIn = () => api("POST", "/users/login", { username: user, password }) as Promise<AuthLoginResponseJson>;

/**
 * The exact match matters: by default a name matches as a part, so "Começar" would also find
 * "Começar o passeio" wherever both are shown.
 */
const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).click();

test("a newcomer is led through the first steps; what could not be saved is not lost", async () => {
  const { token, user: account } = await signIn();
  // Sends empty settings before the page signs in, so that the account meets the welcome dialog as
  // a newcomer would. The update mask names only the settings, which limits the change to that
  // field.
  await api(
    "PUT",
    "/users",
    { id: account!.id, user: { settings: {} }, updateMask: { paths: ["settings"] } },
    "serra-azul",
    token,
  );

  const page = await system.signIn();
  await page.getByRole("dialog", { name: "Bem-vindo ao Orbiva" }).waitFor();
  await press(page, "Começar");
  await page.getByLabel("Nome fantasia").fill("Serra Azul Savassi");
  // The save now fails at the network, without reaching the gateway. The route has to be in place
  // before the click, and it is taken away again before the retry, which would otherwise fail the
  // same way.
  await page.route("**/api/config", (route) => route.abort());
  await press(page, "Próximo");
  await page.getByText("Os dados da empresa não foram salvos").waitFor();
  await page.unroute("**/api/config");
  await press(page, "Voltar e tentar de novo");
  // After the failed save the form must still hold the typed name, not the stored one.
  assert.equal(await page.getByLabel("Nome fantasia").inputValue(), "Serra Azul Savassi");
  await press(page, "Próximo");

  await page.getByText("Dados de exemplo prontos").waitFor();
  await press(page, "Próximo");
  await press(page, "Começar o passeio");
  // Each key is the name of a dialog in the tour and each value the button that leaves it.
  // Object.entries keeps the written order, so the entries must stand in the order in which the
  // tour shows them.
  const walk = {
    "Menu Lateral": "Próximo",
    "Abas de Navegação": "Próximo",
    "Seletor de Empresa": "Próximo",
    Ajuda: "Concluir",
  };
  for (const [place, onward] of Object.entries(walk)) {
    await page.getByRole("dialog", { name: place }).getByRole("button", { name: onward }).click();
  }
  await page.getByRole("dialog", { name: "Conhecendo o Sistema" }).waitFor();
  await press(page, "Próximo");
  await press(page, "Concluir");

  // The lessons come next, beside the page, and do not come again once they were closed.
  const lessons = page.getByRole("complementary", { name: "Treinamento" });
  await lessons.getByRole("heading", { name: "Encontrar qualquer tela" }).waitFor();
  await press(page, "Entendi");
  await lessons.getByRole("heading", { name: "Trabalhar com várias telas abertas" }).waitFor();
  await press(page, "Fechar");

  const again = await system.signIn();
  // count() does not wait, so a page still loading would give zero for both checks below. Waiting
  // for the progress button first makes those zeros mean something.
  await again.getByRole("button", { name: /^Treinamento — \d+% concluído/ }).waitFor();
  assert.equal(await again.getByRole("dialog").count(), 0);
  assert.equal(await again.getByRole("complementary", { name: "Treinamento" }).count(), 0);
});

test("example data go when the company starts for real", async () => {
  const page = await system.signIn({ ...phone, path: "/primeiros-passos" });
  await press(page, "Remover os exemplos");
  // The search stays inside the alert because "Remover" also matches a part of "Remover os
  // exemplos" on the page behind it. tap() needs a context with touch, hence the phone options.
  await page.getByRole("alertdialog").getByRole("button", { name: "Remover" }).tap();
  await page.getByText(/exemplos removidos/).waitFor();
  await page.goto(`${system.url}/tags`);
  await page
    .getByText(/Nenhum/)
    .first()
    .waitFor();
  await page.goto(`${system.url}/primeiros-passos`);
  // Making the examples a second time shows that removing them does not bar the way back.
  await press(page, "Criar dados de exemplo");
  await page.getByText("Dados de exemplo prontos").waitFor();
});

test("the start page leads back to the pages that were open last", async () => {
  const page = await system.signIn({ viewport: { width: 1366, height: 768 }, path: "/sequenciais" });
  // Delete on the focused tab closes it. Only then is the page looked for among those opened last,
  // and its link must bring the tab back.
  await page.getByRole("tab", { name: "Sequenciais" }).press("Delete");
  await page.getByRole("navigation", { name: "Abertas por último" }).getByRole("link", { name: "Sequenciais" }).click();
  await page.getByRole("tab", { name: "Sequenciais" }).waitFor();
});

test("terms that changed are read and accepted, and the page on privacy keeps both versions", async () => {
  const { token } = await signIn();
  const term = {
    slug: "termos-de-uso",
    version: "2.0",
    title: "Termos de uso",
    content: "<p>Texto novo</p><script>alert(1)</script>",
    changes: "Novo prazo de suporte",
  };
  // The version is published for "tavensa", while the token comes from a sign-in at "serra-azul".
  // It must exist before the page signs in, since the notice is expected right after that.
  await api("POST", "/terms/versions", { term }, "tavensa", token);

  const page = await system.signIn();
  await page
    .getByRole("complementary", { name: "Termos atualizados" })
    .getByRole("button", { name: "Ler agora" })
    .click();
  const dialog = page.getByRole("dialog", { name: "Termos de uso: versão 2.0" });
  await dialog.getByText("Novo prazo de suporte").waitFor();
  // The button stays disabled until the box is ticked, so nobody accepts without that step.
  assert.equal(await dialog.getByRole("button", { name: "Aceitar" }).isDisabled(), true);
  await dialog.getByLabel("Li e aceito a nova versão").check();
  await dialog.getByRole("button", { name: "Aceitar" }).click();
  // Waits until the dialog has gone before moving on, as leaving the page at once could cut off
  // the acceptance.
  await dialog.waitFor({ state: "detached" });

  await page.goto(`${system.url}/privacidade`);
  const accepted = page.getByRole("region", { name: "Termos aceitos" });
  await accepted.getByText(/Versão 2.0 · aceita em/).waitFor();
  // One entry for the version accepted before and one for 2.0, both under the same title. The wait
  // above makes sure that the list is there when it is counted.
  assert.equal(await accepted.getByText("Termos de uso").count(), 2);

  await page.getByLabel("O que você quer pedir").click();
  await page.getByRole("option", { name: "Acesso aos meus dados" }).click();
  await press(page, "Enviar pedido");
  await page.getByText(/Pedido enviado. Protocolo/).waitFor();
});

test("one click leaves a mailing, and one more comes back", async () => {
  const page = await system.open("/caixa-de-saida", phone);
  await page.getByRole("link", { name: "Não quero mais receber estes e-mails" }).tap();
  await press(page, "Descadastrar");
  await page.getByRole("heading", { name: "Pronto, você saiu da lista" }).waitFor();
  await page.getByLabel("Recebo e-mails demais").check();
  await press(page, "Enviar motivo");
  await page.getByText("Obrigado por contar o motivo.").waitFor();
  // The reload drops what the page held in memory, so the offer to come back shows that the
  // departure was stored.
  await page.reload();
  await press(page, "Foi engano, quero continuar recebendo");
  await page.getByRole("heading", { name: "Você está de volta" }).waitFor();
});
