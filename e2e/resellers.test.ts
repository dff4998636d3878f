/*
 * Follows a reseller and its clients, with each side in a page of its own from the shared system,
 * so that what one does must show up for the other. A reseller asks for support access or blocks a
 * client, and the client agrees, ends the access or reads the reason. The rest takes a company's
 * own domain from its DNS records to a working sign-in page, and measures some of these screens on
 * a phone.
 */
import assert from "node:assert/strict";
import { describe, it } from "vitest";
import type { Page } from "playwright-core";
import { desktop, phone, useSystem } from "./system.ts";

const system = useSystem();

/**
 * The button is found by the name it shows, so it serves both to open the choice of company and to
 * wait until a certain company is the current one.
 */
const company = (page: Page, name: string | RegExp) => page.getByRole("button", { name });

async function enterCompany(page: Page, name: string, path: string) {
  await company(page, /^Empresa:/).click();
  await page.getByRole("menuitemradio", { name }).click();
  // The address may be loaded only after the change has come through. Otherwise the page could
  // still open for the company before.
  await company(page, new RegExp(`^Empresa: ${name}`)).waitFor();
  await page.goto(system.url + path);
}

describe("a reseller", () => {
  it("enters a client once its user agrees, and is out when he ends it", async () => {
    const page = await system.signIn(desktop);
    await enterCompany(page, "Serra Azul Automação", "/suporte/revendaclientes");
    // The approved brand dresses the whole system.
    await page.getByText("Serra Gestão").first().waitFor();
    await page
      .getByRole("row", { name: /Dona Zica/ })
      .getByRole("button", { name: "Acessar como suporte" })
      .click();
    await page.getByLabel("Motivo").fill("Conferir a tabela de preços");
    await page.getByRole("button", { name: "Pedir acesso" }).click();
    await page.getByText("Aguardando Zilda Ferreira").waitFor();

    // A second person signs in beside the reseller, whose page stays open and waits for the
    // answer.
    const client = await system.signIn({ ...desktop, user: "zilda@donazica.example", path: "/acessos-suporte" });
    await client.getByText("Conferir a tabela de preços").waitFor();
    await client.getByRole("button", { name: "Permitir acesso" }).click();
    // The reseller's page must enter the client by itself, without a click or a new load. The
    // brackets are part of the name and are escaped in the pattern.
    await company(page, /^Empresa: \[Suporte\] Dona Zica/).waitFor();

    await client.getByRole("button", { name: "Encerrar acesso" }).click();
    await client.getByText("Acesso encerrado.").waitFor();
    // The next call of the page ends it; one from the background may have come first.
    const link = page.getByRole("main").getByRole("link", { name: "Tags", exact: true });
    // If a background call has already ended the access, the link may be gone. The click then
    // gives up after three seconds and its failure is ignored, as the two waits that follow are
    // the real check.
    await link.click({ timeout: 3000 }).catch(() => undefined);
    await page.getByText("O acesso de suporte a Dona Zica terminou.").waitFor();
    await company(page, /^Empresa: Serra Azul Automação/).waitFor();
  });

  it("blocks a client, who then reads why, and lets it in again", async () => {
    const page = await system.signIn(desktop);
    await enterCompany(page, "Serra Azul Automação", "/suporte/revendaclientes");
    const row = page.getByRole("row", { name: /Contorno/ });
    await row.getByRole("button", { name: "Bloquear" }).click();
    await page.getByLabel(/^Motivo/).fill("Mensalidade em atraso");
    // The button in the row has the same name, so the search is kept to the dialog.
    await page.getByRole("dialog").getByRole("button", { name: "Bloquear" }).click();
    await row.getByText("Bloqueada").waitFor();

    // This page is not signed in, as the reason for the block has to be shown to someone who is
    // trying to enter.
    const client = await system.open("/login");
    await client.getByRole("textbox", { name: "E-mail" }).fill("edson@contorno.example");
    await client.getByLabel("Senha", { exact: true }).fill("Jornada-2026");
    await client.keyboard.press("Enter");
    await client.getByText("Mensalidade em atraso").waitFor();

    await row.getByRole("button", { name: "Desbloquear" }).click();
    await page.getByRole("alertdialog").getByRole("button", { name: "Desbloquear" }).click();
    await row.getByText("Ativa").waitFor();
  });
});

describe("a company's own domain", () => {
  it("goes on the air once its DNS records are there, and its sign-in page knows the company", async () => {
    const page = await system.signIn({ ...desktop, path: "/dominios" });
    await page.getByRole("button", { name: "Incluir" }).click();
    // Browsers take names under localhost to mean the own machine, so this domain can be opened
    // later without any real DNS entry.
    await page.getByLabel("Domínio", { exact: true }).fill("equipe.localhost");
    await page.getByLabel("Uso").click();
    await page.getByRole("option", { name: "Entrada no sistema" }).click();
    await page.keyboard.press("Control+s");
    // Tried before the records exist, to show that the check truly looks for them and says what it
    // misses.
    await page.getByRole("button", { name: "Validar" }).click();
    await page.getByText(/não foi encontrado com o valor pedido/).waitFor();

    // The values come in pairs of name and content: the first two belong to the TXT record, the
    // last two to the CNAME record.
    const values = await page.locator(".dns-records dd").allInnerTexts();
    const dns = await system.open("/dns");
    await dns.getByLabel("Registros").fill(`${values[0]} TXT ${values[1]}\n${values[2]} CNAME ${values[3]}`);
    await dns.getByRole("button", { name: "Publicar" }).click();
    await dns.getByText("Publicado.").waitFor();

    // The order counts: the domain is validated, then its records are checked, and only then does
    // it go on the air. Each answer is awaited before the next button is pressed.
    for (const [button, answer] of [
      ["Validar", "Domínio validado."],
      ["Verificar situação", "Os registros de DNS estão corretos."],
      ["Ativar", "equipe.localhost está no ar."],
    ]) {
      await page.getByRole("button", { name: button, exact: true }).click();
      await page.locator(".f-alert", { hasText: answer }).waitFor();
    }
    const own = await system.open("/login");
    // Only the host differs from the system's address. The port has to be carried over, as the
    // same server answers for both.
    await own.goto(`http://equipe.localhost:${new URL(system.url).port}/login`);
    await own.getByRole("textbox", { name: "E-mail" }).waitFor();
    // The text is evaluated as an expression in the page. The company must be known from the
    // domain alone, since nobody has signed in here.
    assert.equal(await own.evaluate("__ORG_DOMAIN_RESOLUTION__.orgId"), "serra-azul");
  });
});

it("these screens fit a phone", async () => {
  const page = await system.signIn(phone);
  for (const path of ["/acessos-suporte", "/dominios", "/modulos"]) {
    await page.goto(system.url + path);
    // Waits for a heading, a row or a list, because a page without content would pass the
    // measurement whatever its layout.
    await page.locator("main h1, main [role=row], main .crud-list").first().waitFor();
    const width = await page.evaluate(() => document.documentElement.scrollWidth);
    assert.ok(width <= phone.viewport.width, `nothing stands out of ${path}`);
  }
});
