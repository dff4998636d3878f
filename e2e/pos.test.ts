import assert from "node:assert/strict";
import { describe, it } from "vitest";
import { askAs, desktop, useSystem } from "./system.ts";

const system = useSystem();

describe("point of sale", () => {
  it("sells without a mouse: scan, pay, change, next", async () => {
    const page = await system.signIn({ ...desktop, path: "/pdv" });
    const lines = page.locator(".pdv-items li");
    const scan = async (...codes: string[]) => {
      for (const code of codes) {
        await page.keyboard.type(code);
        await page.keyboard.press("Enter");
      }
    };
    await page.getByRole("combobox", { name: "Produto" }).waitFor();
    // Faster than any answer, with one code twice and one that nobody knows.
    await scan("1002", "1004", "1002", "0000000", "3*1008");
    await page.getByText("Não encontrado").waitFor();
    await lines.nth(2).waitFor();
    const pieces = (await lines.locator(".pdv-items__quantity").allInnerTexts()).map((text) =>
      Number.parseInt(text, 10),
    );
    assert.equal(
      pieces.reduce((sum, count) => sum + count, 0),
      6,
    );

    await page.keyboard.press("F2");
    await page.getByText("Um item lido não entrou no documento.").waitFor();
    await page.keyboard.press("Enter");
    await page.getByRole("button", { name: "Tirar" }).click();

    await page.keyboard.press("F2");
    const cash = page.getByLabel("Dinheiro");
    await cash.waitFor();
    const total = Number((await cash.inputValue()).replace(/\./g, "").replace(",", "."));
    await page.keyboard.type(String(Math.ceil(total) + 10));
    await page.keyboard.press("F2");
    await page.getByText("fechada").waitFor();
    const change = await page.locator(".pdv__change b").innerText();
    assert.equal(
      Number(change.replace(/[^\d,]/g, "").replace(",", ".")),
      Math.round((Math.ceil(total) + 10 - total) * 100) / 100,
    );

    await scan("1004");
    await page.getByText("1 item", { exact: true }).waitFor();
    assert.equal(await lines.count(), 1);
  });

  it("takes the next scan whatever was open before, and nothing that was scanned too soon as money", async () => {
    const page = await system.signIn({ ...desktop, path: "/pdv" });
    const form = () => page.evaluate(() => document.activeElement?.closest(".payment__form")?.textContent ?? "");
    const type = async (...texts: string[]) => {
      for (const text of texts) {
        await page.keyboard.type(text);
        await page.keyboard.press("Enter");
      }
    };
    await page.getByRole("combobox", { name: "Produto" }).waitFor();
    await page.keyboard.press("F6");
    await page.getByRole("button", { name: "Suprimento" }).click();
    await page.getByLabel("Valor que entra").waitFor();
    await page.waitForFunction(() => document.activeElement?.matches("[role=dialog] .f-number input"));
    await type("50", "", "troco");
    await page.getByRole("dialog", { name: "Comprovante" }).waitFor();
    await page.keyboard.press("Escape");
    await page.getByRole("dialog", { name: "Comprovante" }).waitFor({ state: "hidden" });
    await type("1004");
    await page.getByText("1 item", { exact: true }).waitFor();

    // The code of the next item, typed where the weight belongs.
    await type("1005");
    await page.waitForFunction(() => document.activeElement?.closest(".item-entry__quantity"));
    await type("1006");
    await page.getByText("Confira o peso").waitFor();
    await page.keyboard.press("Enter");
    await page.waitForFunction(() => document.activeElement?.closest(".item-entry__quantity"));
    await type("0,5");
    await page.getByText("2 itens", { exact: true }).waitFor();

    // Those that the page has fetched ahead are gone, also if a second window's answer comes late.
    await page.waitForFunction(() => sessionStorage.getItem("formasPagamentoVenda"));
    await page.waitForFunction(async () => {
      sessionStorage.removeItem("formasPagamentoVenda");
      await new Promise((resolve) => setTimeout(resolve, 500));
      return !sessionStorage.getItem("formasPagamentoVenda");
    });
    let answer = () => {};
    const isAnswered = new Promise<void>((resolve) => (answer = resolve));
    await page.route("**/*payment-method*/**", (route) => isAnswered.then(() => route.continue()));
    await page.keyboard.press("F2");
    const dialog = page.getByRole("dialog", { name: "Pagamento" });
    await dialog.waitFor();
    await type("7891000100103");
    answer();
    await page.waitForFunction(() => document.activeElement?.closest(".payment__amount"));
    assert.match(await form(), /Dinheiro/);
    assert.equal(await dialog.getByText("Troco").count(), 0);
    assert.match(await dialog.getByLabel("Desconto R$").inputValue(), /^(0,00)?$/);
    for (const key of ["ArrowRight", "ArrowDown", "ArrowDown"]) await page.keyboard.press(key);
    assert.match(await form(), /Pix/);
    await page.keyboard.press("Enter");
    await page.getByText("fechada").waitFor();
  });

  it("keeps what is scanned while the paper of the sale before comes", async () => {
    const page = await system.signIn({ ...desktop, path: "/pdv" });
    await page.getByRole("combobox", { name: "Produto" }).waitFor();
    await page.evaluate(() => localStorage.setItem("pdv_imprime_cupom", "sim"));
    await page.reload();
    const scan = async (code: string) => {
      await page.keyboard.type(code);
      await page.keyboard.press("Enter");
    };
    const pay = async () => {
      await page.keyboard.press("F2");
      await page.getByLabel("Dinheiro").waitFor();
      await page.keyboard.press("F2");
      await page.getByText("fechada").waitFor();
    };
    const paper = page.locator(".print-dialog");
    await page.getByRole("combobox", { name: "Produto" }).waitFor();
    await scan("1004");
    await page.getByText("1 item", { exact: true }).waitFor();
    await pay();
    await paper.getByRole("button", { name: "Imprimir" }).waitFor();
    await scan("1002");
    await page.getByText("1 item", { exact: true }).waitFor();

    let answer = () => {};
    const isAnswered = new Promise<void>((resolve) => (answer = resolve));
    await page.route("**/pedidos/gera-nf", (route) => isAnswered.then(() => route.continue()));
    await pay();
    await scan("1004");
    await page.getByText("1 item", { exact: true }).waitFor();
    answer();
    await page.getByText("NFC-e para imprimir.").waitFor();
    assert.equal(await paper.count(), 0);
  });

  it("issues the note of a sale by itself that a broken line has left without one", async () => {
    const page = await system.signIn({ ...desktop, path: "/pdv" });
    await page.getByRole("combobox", { name: "Produto" }).waitFor();
    await page.keyboard.type("1004");
    await page.keyboard.press("Enter");
    await page.getByText("1 item", { exact: true }).waitFor();
    // What the page loads after its first screen is there.
    await page.waitForLoadState("networkidle");
    // The payment is stored, and then the line breaks.
    await page.route("**/pedidos/gera-nf", async (route) => {
      await page.context().setOffline(true);
      await route.abort();
    });
    await page.keyboard.press("F2");
    await page.getByLabel("Dinheiro").waitFor();
    await page.keyboard.press("F2");
    await page.getByText(/sai sozinha assim que a conexão voltar/).waitFor();
    await page.unroute("**/pedidos/gera-nf");
    await page.context().setOffline(false);
    await page.getByText("A nota saiu agora que a conexão voltou.").waitFor();
    await page.getByText(/^NFC-e \d+ autorizada$/).waitFor();
  });

  it("puts a meal of the restaurant on a guest's room", async () => {
    const page = await system.signIn({ ...desktop, path: "/pdv" });
    const { config } = await askAs<{ config: { vendas?: object } }>(page, "GET", "/config");
    const sectors = [
      { name: "Restaurante", code: "REST", startNumber: 1, endNumber: 9, active: true },
      { name: "Quartos", code: "QUARTOS", startNumber: 101, endNumber: 109, active: true },
    ];
    const vendas = { ...config.vendas, consumo: { type: "table", sectors } };
    await askAs(page, "POST", "/config", { config: { ...config, vendas } });
    for (const [number, valorUnitario] of [
      [4, 58],
      [101, 250],
    ])
      await askAs(page, "POST", "/pedidos", {
        pedido: {
          tipo: "ped",
          consumptionControl: { number },
          servicos: [{ servicoNome: "Estadia", quantidade: 1, valorUnitario }],
        },
      });
    await page.goto(`${system.url}/mesas`);
    await page.getByLabel("Setor").click();
    await page.getByRole("option", { name: "Quartos" }).click();
    await page.getByText("101", { exact: true }).click();
    await page.getByRole("button", { name: "Juntar mesas" }).click();
    await page.getByLabel("Juntar com").click();
    await page.getByRole("option", { name: /Mesa 4/ }).click();
    await page.getByRole("button", { name: "Confirmar" }).click();
    await page.getByText("R$ 308,00").waitFor();
  });
});
