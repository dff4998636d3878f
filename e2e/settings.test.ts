import assert from "node:assert/strict";
import { readFile } from "node:fs/promises";
import { describe, it } from "vitest";
import type { Page } from "playwright-core";
import { issue, pack } from "../gateway/modules/settings/shared/certificateSamples.ts";
import { desktop, phone, useSystem } from "./system.ts";

const system = useSystem();

const openTab = (page: Page, name: string) => page.getByRole("tab", { name, exact: true }).click();
const isFocused = (page: Page, name: string) =>
  page.getByRole("textbox", { name }).evaluate((field) => field === document.activeElement);

describe("company settings", () => {
  it("saves by keyboard from any tab, and the new name shows at once", async () => {
    const page = await system.signIn({ ...desktop, path: "/configuracoes" });
    await page.getByRole("textbox", { name: "Razão social" }).fill("");
    await openTab(page, "Vendas");
    const switchName = "Permitir produto avulso";
    await page.getByRole("switch", { name: switchName }).click();
    await page.keyboard.press("Control+s");
    // The field that is wrong stands on another tab.
    await page.getByText("Campo obrigatório").waitFor();
    assert.ok(await isFocused(page, "Razão social"));

    await page.keyboard.type("Empório Serra Verde Ltda");
    await page.getByRole("textbox", { name: "Nome curto" }).fill("Serra Verde");
    await page.keyboard.press("Control+s");
    await page.getByText("Configuração gravada com sucesso").waitFor();
    await page.getByRole("banner").getByText("Serra Verde").waitFor();

    await page.reload();
    await openTab(page, "Vendas");
    assert.ok(await page.getByRole("switch", { name: switchName }).isChecked());
  });

  it("asks before unsaved settings are left", async () => {
    const page = await system.signIn({ ...desktop, path: "/configuracoes" });
    await page.getByRole("textbox", { name: "Telefone" }).fill("3199990000");
    await page.getByTitle("Fechar Configurações").click();
    await page.getByRole("button", { name: "Voltar", exact: true }).click();
    assert.equal(await page.getByRole("textbox", { name: "Telefone" }).inputValue(), "(31) 9999-0000");
    await page.getByRole("button", { name: "Recarregar" }).click();
    await page.getByRole("button", { name: "Descartar e recarregar" }).click();
    await page.waitForFunction(
      () => ![...document.querySelectorAll("input")].some(({ value }) => value === "(31) 9999-0000"),
    );
  });

  it("installs the certificate, and hands it back against the code in the mail", async () => {
    const page = await system.signIn({ ...desktop, path: "/configuracoes" });
    const certificate = pack([issue()]);
    await openTab(page, "Fiscal");
    await page
      .locator("input[type=file][accept*=pfx]")
      .setInputFiles({ name: "loja.pfx", mimeType: "application/x-pkcs12", buffer: certificate });
    const password = page.getByLabel("Senha do certificado");
    await password.fill("errada");
    await password.press("Enter");
    await page.getByText("Certificado não enviado: A senha do certificado está incorreta.").waitFor();
    await password.fill("senha-a1");
    await password.press("Enter");
    await page.getByText("Certificado válido até").waitFor();

    await page.getByRole("button", { name: "Baixar certificado" }).click();
    await page.getByText("Enviamos um código").waitFor();
    const mails = await (await fetch(`${system.url}/caixa-de-saida`)).text();
    await page.getByLabel("Código recebido").fill(/class="code">(\d{6})/.exec(mails)![1]);
    const [download] = await Promise.all([page.waitForEvent("download"), page.keyboard.press("Enter")]);
    assert.equal(download.suggestedFilename(), "loja.pfx");
    assert.ok((await readFile(await download.path())).equals(certificate));
  });

  it("runs the reseller's chat where it reaches neither session nor server", async () => {
    const page = await system.signIn();
    const chat = `<p>Olá!</p><script>
      let reached = "nada";
      try { reached = parent.sessionStorage.infoLogin } catch {}
      fetch("/api/health").then(() => "o servidor", () => reached).then((what) => document.body.append("Alcança " + what));
    </script>`;
    await page.route("**/api/config", async (route) => {
      const response = await route.fetch();
      const { config } = await response.json();
      await route.fulfill({ response, json: { config: { ...config, licenca: { chatJavascriptCode: chat } } } });
    });
    await page.evaluate(() => {
      for (const key of ["infoLogin", "currentOrg"]) {
        sessionStorage[key] = sessionStorage[key].replaceAll('"revendaId":""', '"revendaId":"revenda"');
      }
    });
    await page.reload();
    await page.getByRole("button", { name: "Suporte" }).click();
    await page.frameLocator("iframe[title='Chat de suporte']").getByText("Alcança nada").waitFor();
  });

  it("fits a phone on every tab", async () => {
    const page = await system.signIn({ ...phone, path: "/configuracoes" });
    for (const tab of await page.getByRole("tablist", { name: "Configurações da empresa" }).getByRole("tab").all()) {
      await tab.tap();
      const width = await page.evaluate(() => document.documentElement.scrollWidth);
      assert.ok(width <= phone.viewport.width, `nothing stands out of "${await tab.textContent()}"`);
    }
  });
});
