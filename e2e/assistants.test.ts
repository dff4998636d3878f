import assert from "node:assert/strict";
import { describe, it } from "vitest";
import type { Page } from "playwright-core";
import { desktop, useSystem } from "./system.ts";

const system = useSystem();

/** What the played customers do, on their own page. */
async function openCustomers() {
  const page = await system.browser.newPage();
  await page.goto(`${system.url}/clientes`);
  await page.locator("#people button").first().waitFor();
  const ask = (name: string, body: object) =>
    page.evaluate(`ask(${JSON.stringify(name)}, ${JSON.stringify(body)})`) as Promise<{
      messages: { text: string; own: boolean }[];
    }>;
  const sees = async (customer: number, channel: string) =>
    (await ask("list", { customer: `cliente-${customer}`, channel })).messages
      .filter(({ own }) => !own)
      .map(({ text }) => text);
  return {
    write: (customer: number, channel: string, text: string) =>
      ask("write", { customer: `cliente-${customer}`, channel, text }),
    /** Waits for the answer as the customer does. */
    hears: async (customer: number, channel: string, text: string) => {
      for (let tries = 0; tries < 60; tries++) {
        if ((await sees(customer, channel)).some((one) => one.includes(text))) return;
        await page.waitForTimeout(500);
      }
      assert.fail(`${text} was not said: ${(await sees(customer, channel)).join(" | ")}`);
    },
    close: () => page.close(),
  };
}

const openAgent = async (page: Page, name: string) => {
  await page.getByText(name, { exact: true }).first().dblclick();
  await page.getByRole("tab", { name: "Conhecimento" }).waitFor();
};

describe("an agent", () => {
  it("is made from a model, learns from a text, and answers with it alone", async () => {
    const page = await system.signIn({ ...desktop, path: "/agentes" });
    await page.getByRole("button", { name: "Incluir" }).first().click();
    const wizard = page.getByRole("dialog", { name: "Novo agente" });
    await wizard.getByLabel("O que ele vai fazer?").fill("Consertamos relógios antigos.");
    await wizard.getByRole("button", { name: "Gerar com IA" }).click();
    await wizard.getByLabel("Nome").fill("Relojoeiro");
    await wizard.getByRole("button", { name: "Usar este agente" }).click();
    await page.getByRole("tab", { name: "Conhecimento" }).click();
    await page.getByRole("button", { name: "Adicionar texto" }).click();
    const source = page.getByRole("dialog", { name: "Texto" });
    await source.getByRole("button", { name: "Aplicar" }).click();
    await page.getByText("Informe o texto.").waitFor();
    await page.keyboard.press("Escape");
    await source.getByLabel("Título").fill("Prazos");
    await source.getByLabel("Texto", { exact: true }).fill("O conserto de um relógio de parede leva 15 dias.");
    await source.getByRole("button", { name: "Aplicar" }).click();
    await page.getByRole("button", { name: "Testar" }).click();
    const question = page.getByRole("textbox", { name: "Pergunta" });
    await question.fill("Quanto tempo leva o conserto?");
    await question.press("Enter");
    await page.locator(".test-chat__turn.is-agent", { hasText: "leva 15 dias" }).waitFor();
    await question.fill("Vocês vendem sapatos?");
    await question.press("Enter");
    await page.getByText("Passaria para uma pessoa").waitFor();
    await page
      .getByRole("button", { name: /^Salvar/ })
      .first()
      .click();
    await page.getByText("Registro salvo com sucesso!").waitFor();
  });

  it("keeps its lessons once, and only those that somebody has accepted", async () => {
    const page = await system.signIn({ ...desktop, path: "/agentes" });
    await openAgent(page, "Aurora");
    await page.getByRole("tab", { name: "Lições" }).click();
    const card = page.locator(".lesson", { hasText: "vale-refeição" });
    await card.getByRole("button", { name: "Aceitar" }).dblclick();
    await card.waitFor({ state: "detached" });
    await page.getByRole("button", { name: "Importar", exact: true }).click();
    const dialog = page.getByRole("dialog", { name: "Importar lições" });
    await dialog.locator("input[type=file]").setInputFiles({
      name: "licoes.txt",
      mimeType: "text/plain",
      buffer: Buffer.from("Retirada no balc\xe3o at\xe9 as 18h\r\nRetirada no balcao ate as 18h\r\n", "latin1"),
    });
    await dialog.getByRole("button", { name: "Importar 2" }).click();
    await page.getByText("1 lição(ões) importada(s), 1 repetida(s) ou já cadastrada(s) ficaram de fora.").waitFor();
    await page.getByText("Retirada no balcão até as 18h").waitFor();
    await page.locator(".lesson", { hasText: "vale-refeição" }).waitFor();
  });

  it("answers customers on its channel, and leaves the rest to people", async () => {
    const customers = await openCustomers();
    const channel = "canal-facebook";
    await customers.write(8, channel, "Tem degustação de café?");
    await customers.hears(8, channel, "toda quinta-feira às 16h");
    const page = await system.signIn({ ...desktop, path: "/atendimentos" });
    await customers.write(8, channel, "Quero falar com uma pessoa");
    await customers.hears(8, channel, "para a nossa equipe");
    await page.getByRole("tab", { name: "Todas" }).click();
    await page.locator(".card", { hasText: "Quero falar com uma pessoa" }).first().click();
    await page.getByText(/Aurora passou o atendimento para a equipe/).waitFor();
    await customers.close();
  });

  it("lays an answer beside the customer's words, and sends it once", async () => {
    const customers = await openCustomers();
    const page = await system.signIn({ ...desktop, path: "/atendimentos" });
    await customers.write(6, "canal-balcao", "Vocês abrem no domingo?");
    await page.getByRole("tab", { name: "Todas" }).click();
    await page.locator(".card", { hasText: "Vocês abrem no domingo?" }).first().click();
    await page.getByRole("button", { name: "Assumir" }).click();
    await page.getByPlaceholder(/Escreva uma mensagem/).fill("Já respondo");
    await page.getByRole("button", { name: "Sugerir" }).click();
    const bar = page.getByRole("region", { name: "Sugestão da IA" });
    await bar.getByText("Aos domingos não abrimos.").first().waitFor();
    await bar.getByRole("button", { name: "Enviar", exact: true }).dblclick();
    await page.locator(".row.own", { hasText: "Aos domingos não abrimos." }).waitFor();
    await customers.hears(6, "canal-balcao", "Aos domingos não abrimos.");
    assert.equal(await page.locator(".row.own", { hasText: "Aos domingos não abrimos." }).count(), 1);
    assert.equal(await page.getByPlaceholder(/Escreva uma mensagem/).inputValue(), "Já respondo");
    await customers.close();
  });
});

describe("a phone with WhatsApp", () => {
  it("is linked with the second code, after the first has lapsed", async () => {
    const page = await system.signIn({ ...desktop, path: "/integracoes" });
    const phones = await page.context().newPage();
    await page
      .getByRole("button", { name: /WhatsApp \(QR Code\)/ })
      .first()
      .click();
    await page.getByRole("button", { name: "Conectar outra conta" }).click();
    const code = page.getByRole("img", { name: "QR Code para o celular ler" });
    await page.getByRole("button", { name: "Gerar QR Code" }).click();
    await code.waitFor();
    await phones.goto(new URL("/provedores", page.url()).href);
    await phones.getByRole("button", { name: "Deixar o código vencer" }).click();
    await page.getByText("O QR Code expirou").waitFor();
    await page.getByRole("button", { name: "Gerar QR Code" }).click();
    await code.waitFor();
    await phones.reload();
    await phones.getByRole("button", { name: "Ler o código com o celular" }).click();
    await page.getByText("Integração conectada com sucesso.").waitFor();
  });
});
