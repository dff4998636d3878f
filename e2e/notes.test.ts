import { describe, it } from "vitest";
import { desktop, useSystem } from "./system.ts";

const system = useSystem();

describe("fiscal notes", () => {
  it("are typed with the keyboard, issued once however often the button is clicked, and printed", async () => {
    const page = await system.signIn({ ...desktop, path: "/nfe" });
    await page.getByText("33 registros").waitFor();
    await page.keyboard.press("F2");
    await page.getByPlaceholder("Nome, CPF/CNPJ ou telefone").fill("Bela Vista Alimentação");
    await page.getByRole("option", { name: /Bela Vista Alimentação/ }).waitFor();
    await page.keyboard.press("Enter");
    const entry = page.getByPlaceholder("Digite o produto e Enter");
    await entry.pressSequentially("3*café da casa");
    await page
      .getByRole("option", { name: /Café da casa/ })
      .first()
      .waitFor();
    await page.keyboard.press("Enter");
    await page.keyboard.press("Enter");
    await page.getByText("R$ 98,70").last().waitFor();
    await page.getByRole("button", { name: "Autorizar" }).dblclick();
    const print = page.frameLocator("iframe").first();
    await print.getByText("EMITIDA EM HOMOLOGAÇÃO - SEM VALOR FISCAL").waitFor();
    await page.keyboard.press("Escape");
    await page.locator(".status-badge:visible", { hasText: "AUTORIZADA" }).first().waitFor();
    await page.goto(`${system.url}/nfe`);
    await page.getByText("34 registros").waitFor();
  });
});
