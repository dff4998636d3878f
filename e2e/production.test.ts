import assert from "node:assert/strict";
import { describe, it } from "vitest";
import type { Page } from "playwright-core";
import { desktop, phone, useSystem } from "./system.ts";

const system = useSystem();

const openJam = async (page: Page, state: string) =>
  page.getByRole("row").filter({ hasText: state }).getByText("Geleia de morango").first().click();

describe("production", () => {
  it("jam costs what went into it, and an entry whose answer is lost counts once", async () => {
    const page = await system.signIn({ ...desktop, path: "/ordens-producao" });
    await page.getByRole("button", { name: "Incluir" }).click();
    await page.getByLabel("Produto", { exact: true }).fill("Geleia de morango da casa");
    await page.getByRole("option").first().click();
    await page.getByLabel(/^Quantidade/).fill("20");
    // The inputs of twenty jars, energy once and a label for each.
    await page.getByText("R$ 180,00").waitFor();
    await page.keyboard.press("Control+s");
    await page.getByText("Ordem salva").waitFor();

    await page.getByRole("button", { name: "Opções" }).click();
    await page.getByText("Vincular pedido").click();
    await page
      .getByLabel(/^Produzir para o pedido/)
      .first()
      .fill("5");
    await page.getByRole("button", { name: "Vincular", exact: true }).click();
    await page.getByText("Pedido vinculado à ordem.").waitFor();

    const report = async () => {
      await page.getByRole("button", { name: "Apontar produção" }).click();
      await page.getByLabel(/^Produzido agora/).fill("18");
      await page.getByLabel("Perdido", { exact: true }).fill("2");
      await page.getByText("13 UN").waitFor();
    };
    await report();
    let calls = 0;
    await page.route("**/entries", async (route) => {
      if (calls++) return route.continue();
      await route.fetch();
      await route.abort();
    });
    await page.getByRole("button", { name: "Registrar", exact: true }).click();
    await page.getByText("não é registrado duas vezes").waitFor();
    await page.getByRole("button", { name: "OK" }).click();
    await page.getByRole("dialog").getByRole("button", { name: "Cancelar" }).click();
    await report();
    await page.getByRole("button", { name: "Registrar", exact: true }).click();
    await page.getByText("18 produzidos, 2 perdidos (10 %)").waitFor();

    await page.getByText("Finalizar a ordem agora?").waitFor();
    await page.getByRole("button", { name: "Sim", exact: true }).click();
    await page.getByText("Produção finalizada com sucesso!").waitFor();
    assert.match(
      await page.locator(".production-figures").innerText(),
      /Custo total\s+R\$\s180,00\s+Custo por unidade\s+R\$\s10,00/,
    );
  });

  it("what the floor reports stays when the office saves an older form", async () => {
    const office = await system.signIn({ ...desktop, path: "/ordens-producao" });
    await openJam(office, "Em produção");
    await office.getByText("8 produzidos, 0 perdidos").waitFor();
    const floor = await system.signIn({ ...phone, path: "/chao-de-fabrica" });
    await floor.getByRole("button", { name: /^Geleia de morango/ }).click();
    await floor.getByRole("button", { name: "+5", exact: true }).click();
    await floor.getByRole("button", { name: "Registrar" }).click();
    await floor.getByText("13 de 30 UN").waitFor();

    await office.getByLabel("Observações").click();
    await office.getByLabel("Observações").fill("Entregar na sexta");
    await office.keyboard.press("Control+s");
    await office.getByText("13 produzidos, 0 perdidos").waitFor();
    assert.equal(await office.getByLabel("Observações").inputValue(), "Entregar na sexta");

    await office.getByRole("button", { name: "Opções" }).click();
    await office.getByText("Desfazer último apontamento").click();
    await office.getByText("5 bons, 0 perdidos").waitFor();
    await office.getByRole("button", { name: "Sim", exact: true }).click();
    await office.getByText("8 produzidos, 0 perdidos").waitFor();
  });
});
