/*
 * Follows two contracts through the screens. The first is made by keyboard, gets a new due date at
 * a proportional price and is renewed. The second passes between three pages: the office resends
 * the link, the outbox yields it, and a phone opens it to sign. The office page is then reloaded
 * to see the signature arrive.
 */
import { describe, it } from "vitest";
import { addDays, addMonths } from "../src/core/money/dueDates.ts";
import { dayText, today } from "../src/core/money/days.ts";
import { desktop, phone, useSystem } from "./system.ts";

const system = useSystem();

describe("contracts", () => {
  it("a contract is made, its due date moved at a partial price, and renewed", async () => {
    const page = await system.signIn({ ...desktop, path: "/contratos" });
    await page.getByRole("button", { name: "Incluir" }).click();
    await page.getByLabel("Cliente", { exact: true }).fill("Adriana");
    await page.getByRole("option").first().click();
    const service = page.getByLabel("Serviço", { exact: true });
    await service.fill("Assinatura de café, 3");
    await page.getByRole("option").first().waitFor();
    await page.keyboard.press("ArrowDown");
    await page.keyboard.press("Enter");
    // The Enter keys below go to whatever has the focus. Waiting for a focused field that holds 1
    // keeps them from landing in the service field while the choice is still being taken over.
    await page.waitForFunction(() => (document.activeElement as HTMLInputElement | null)?.value === "1");
    await page.keyboard.press("Enter");
    await page.keyboard.press("Enter");
    await page.getByRole("row").filter({ hasText: "Assinatura de café" }).last().waitFor();

    await page.getByRole("button", { name: "Opções" }).last().click();
    await page.getByText("Alterar vencimento").click();
    // A month from today and ten days more: on 5 March this types 15 April. The new date thus
    // always lies ahead, whatever day the test runs.
    await page.getByLabel("Novo vencimento").fill(dayText(addDays(addMonths(today(), 1), 10)));
    await page.getByRole("button", { name: "Alterar vencimento" }).last().click();
    await page.getByRole("button", { name: "Confirmar" }).click();
    await page.getByText("Proporcional").first().waitFor();

    await page.getByRole("button", { name: "Renovar", exact: true }).first().click();
    await page.getByText("Gerar o próximo ciclo deste contrato").waitFor();
    // The button that opens the question and the one that confirms it share a name. The text
    // awaited above shows that the question is open before the last of them is pressed.
    await page.getByRole("button", { name: "Renovar", exact: true }).last().click();
    await page.getByText("Contrato renovado!").waitFor();
  });

  it("who has lost his link gets another one, and signs on his phone", async () => {
    const page = await system.signIn({ ...desktop, path: "/assinaturas" });
    await page.getByRole("row").filter({ hasText: "Contrato de fornecimento" }).dblclick();
    await page.getByRole("button", { name: "Reenviar", exact: true }).click();
    await page.getByRole("button", { name: "Reenviar link" }).click();
    await page.getByText("Link reenviado").waitFor();

    const outbox = await system.open("/caixa-de-saida");
    // The link is read from the message itself, as the customer would get it, not put together by
    // the test.
    const path = await outbox.locator('a.action[href^="/assinar/"]').first().getAttribute("href");
    const signer = await system.open(path!, phone);
    await signer.getByLabel("Li e aceito").check();
    await signer.getByRole("button", { name: "Assinar" }).click();
    await signer.getByRole("radio", { name: "Digitar" }).click();
    // The line breaks, and the signature is still there.
    await signer.route("**/sign", (route) => route.abort(), { times: 1 });
    await signer.getByRole("dialog").getByRole("button", { name: "Assinar" }).click();
    await signer.getByRole("dialog").getByRole("alert").waitFor();
    // Nothing is typed again. The route was good for one request only, so this second attempt
    // reaches the server with the signature kept in the dialog.
    await signer.getByRole("dialog").getByRole("button", { name: "Assinar" }).click();
    await signer.getByText("Você assinou este documento").waitFor();

    await page.reload();
    await page.getByText("Assinado", { exact: true }).first().waitFor();
  });
});
