/*
 * Tests what surrounds the support chats: automations, the queue to an outside CRM, export and
 * import, and the dashboard. Each journey signs in on the page that it is about and closes its
 * windows at the end. openCustomers plays the customers, and switchCrm takes the outside CRM away
 * and brings it back. The data is shared and grows from one journey to the next, so the import
 * compares with the number it has just exported and not with a fixed one.
 */
import assert from "node:assert/strict";
import { readFile } from "node:fs/promises";
import { describe, it } from "vitest";
import { desktop, phone, until, useSystem } from "./system.ts";

const system = useSystem();

/** The played customers write from their own page. */
async function openCustomers() {
  // Comes straight from the browser, so nothing closes it between journeys but its own close.
  const page = await system.browser.newPage();
  await page.goto(`${system.url}/clientes`);
  await page.locator("#people button").first().waitFor();
  // Runs the page's own ask function. The arguments become literals in the source text, whatever
  // characters they hold.
  const ask = (name: string, body: object) =>
    page.evaluate(`ask(${JSON.stringify(name)}, ${JSON.stringify(body)})`) as Promise<{
      messages: { text: string; own: boolean }[];
    }>;
  const who = (customer: number, channel: string) => ({ customer: `cliente-${customer}`, channel });
  return {
    write: (customer: number, channel: string, text: string) => ask("write", { ...who(customer, channel), text }),
    sees: async (customer: number, channel: string) =>
      (await ask("list", who(customer, channel))).messages.filter(({ own }) => !own).map(({ text }) => text),
    close: () => page.close(),
  };
}

/**
 * The status is checked so that no journey goes on with the CRM in the wrong mode.
 */
const switchCrm = async (mode: string) => {
  const answer = await fetch(`${system.url}/api/public/counterparts`, {
    method: "POST",
    body: JSON.stringify({ name: "crm", mode }),
  });
  assert.equal(answer.status, 200);
};

describe("support rules and figures", () => {
  it("an automation made from a template answers a customer once, and tells what it did", async () => {
    const customers = await openCustomers();
    const page = await system.signIn({ ...desktop, path: "/atendimentos/automacoes" });
    await page.getByText("Boletos para o financeiro").waitFor();
    await page.getByRole("button", { name: "Nova automação" }).click();
    await page.getByRole("button", { name: "Organização", exact: true }).click();
    await page.getByText("Pedido de cancelamento").click();
    const dialog = page.getByRole("dialog");
    await dialog.getByLabel("Nome", { exact: false }).first().fill("Quem quer cancelar");
    await dialog.getByRole("button", { name: "Ação", exact: true }).first().click();
    await dialog.getByLabel("Texto da mensagem").fill("Sentimos muito. Um responsável fala com você ainda hoje.");
    // A double click, as impatient people do it, must still make one automation; the count below
    // checks that.
    await dialog.getByRole("button", { name: "Salvar" }).dblclick();
    await page.getByText("Automação salva").waitFor();
    assert.equal(await page.locator("li strong", { hasText: "Quem quer cancelar" }).count(), 1);

    // Both messages speak of cancelling, yet the customer is to get one answer.
    for (const text of ["Quero cancelar a minha assinatura", "Podem cancelar hoje?"])
      await customers.write(8, "canal-balcao", text);
    let answers: string[] = [];
    // The answer comes from the server in its own time, so the list is read again until it is no
    // longer empty: a length of 0 counts as not yet. The last list read stays in answers for the
    // check.
    await until(async () => {
      answers = (await customers.sees(8, "canal-balcao")).filter((text) => text.startsWith("Sentimos muito"));
      return answers.length;
    });
    assert.equal(answers.length, 1);
    await page.getByText("Quem quer cancelar").click();
    await page.getByRole("tab", { name: "Execuções" }).click();
    await page.locator(".runs li", { hasText: "Heitor Sales" }).getByText("concluída").waitFor();

    // A colleague switches it off while its name is being changed: it stays off.
    const colleague = await system.signIn({ ...desktop, path: "/atendimentos/automacoes" });
    const rule = (at: typeof page, name: string) => at.locator("li", { hasText: name }).getByRole("switch");
    await rule(colleague, "Quem quer cancelar").click();
    // Waits until the switch has taken effect. The dialog on the other page was opened before
    // that, while the automation was still on.
    await colleague.locator("li.off", { hasText: "Quem quer cancelar" }).waitFor();
    await page.getByRole("tab", { name: "Regra" }).click();
    await dialog.getByLabel("Nome", { exact: false }).first().fill("Cancelamentos");
    await dialog.getByRole("button", { name: "Salvar" }).click();
    // The new name and the class off must meet in one entry: saving the older state may change the
    // name, but must not switch the automation on again.
    await page.locator("li.off", { hasText: "Cancelamentos" }).waitFor();
    await colleague.context().close();
    await customers.close();
    await page.context().close();
  });

  it("what is resolved while the outside CRM is away arrives there once, in its order", async () => {
    const page = await system.signIn({ ...desktop, path: "/atendimentos" });
    // The first of the conversations whose customer the outside CRM knows.
    await page.locator(".card").first().waitFor();
    // This button shows that a conversation is already linked to a customer of the CRM; the next
    // one offers a match that still has to be accepted.
    const isLinked = page.getByRole("button", { name: "trocar" });
    const suggested = page.getByRole("button", { name: "É este" }).first();
    // all does not wait but takes the cards that are there now, which is why the first one was
    // waited for.
    for (const card of await page.locator(".card").all()) {
      await card.click();
      // Either button will do. For a customer whom the CRM does not know neither appears, so the
      // timeout is swallowed and the loop goes on to the next card.
      await isLinked
        .or(suggested)
        .waitFor({ timeout: 2000 })
        .catch(() => undefined);
      if (await suggested.isVisible()) await suggested.click();
      else if (!(await isLinked.isVisible())) continue;
      await isLinked.waitFor();
      break;
    }
    // Taken away only now, when the link stands and there is something to register.
    await switchCrm("down");
    await page.getByRole("button", { name: "Mais ações" }).click();
    await page.getByText("Resolver e registrar no Pipedrive").click();
    const dialog = page.getByRole("dialog");
    await dialog.getByLabel("Resultado").fill("Vendido");
    // Adds a second entry to the queue, so that there is an order to check.
    await dialog.getByText("Criar uma tarefa de acompanhamento").click();
    await dialog.getByLabel("Título da tarefa").waitFor();
    await dialog.getByRole("button", { name: "Registrar e resolver" }).dblclick();
    await page.getByText("o registro entrou na fila").waitFor();
    await page.getByRole("button", { name: "Reabrir" }).waitFor();
    await switchCrm("ok");

    await page.goto(`${system.url}/atendimentos/crm`);
    await page.getByRole("button", { name: "Testar" }).click();
    // What waited has gone out by now: with this test of the line, or by itself a moment before.
    await page.getByText("Conexão funcionando").waitFor();
    // With the newest first, "Tarefas" before "Atividades" means that the activity arrived first
    // and the task after it, as they were queued.
    await page.goto(`${system.url}/crm-externo`);
    // The newest first.
    assert.deepEqual(
      (await page.locator("article small").allTextContents()).slice(0, 2).map((text) => text.split(" ")[0]),
      ["Tarefas", "Atividades"],
    );
    await page.context().close();
  });

  it("conversations go into a file, and come in from it once", async () => {
    const page = await system.signIn({ ...desktop, path: "/atendimentos/importar-exportar" });
    // The wait for the download starts before the click that sets it off.
    const download = page.waitForEvent("download");
    await page.getByRole("button", { name: "Exportar", exact: true }).click();
    // The type names just the fields used here. The rest of each conversation stays in the object
    // and goes back with it.
    const file = JSON.parse(await readFile(await (await download).path(), "utf8")) as {
      cases: { case: { id: string; importKey: string } }[];
    };
    const count = file.cases.length;
    // Keeps the comparisons below from passing with an empty or tiny export.
    assert.ok(count > 30);
    // Gives back the four figures of the result. The first counts what was taken in, the second
    // what was there already, and the last what the file holds.
    const send = async (name: string) => {
      await page
        .locator("input[type=file]")
        .setInputFiles({ name, mimeType: "application/json", buffer: Buffer.from(JSON.stringify(file)) });
      await page.getByText(name).waitFor();
      await page.getByRole("button", { name: "Importar", exact: true }).click();
      await page.getByText("No arquivo").waitFor();
      return (await page.locator("dd").allTextContents()).map(Number);
    };
    assert.deepEqual(await send("mesma.json"), [0, count, 0, count]);
    // The import key decides what counts as known. With 40 conversations the same file gives 0,
    // 40, 0, 40; with new keys it gives 40, 0, 0, 40; and the third run, under another file name
    // but with those keys, gives 0, 40, 0, 40 again.
    for (const { case: item } of file.cases) item.importKey = `outra:${item.id}`;
    assert.deepEqual(await send("outra.json"), [count, 0, 0, count]);
    assert.deepEqual(await send("de-novo.json"), [0, count, 0, count]);
    await page.context().close();
  });

  it("the dashboard shows the period chosen last, also on a phone", async () => {
    const page = await system.signIn({ ...phone, path: "/atendimentos/painel" });
    const total = page.locator(".kpi-card", { hasText: "Atendimentos" }).first().locator(".kpi-card__value");
    await total.getByText(/^\d+$/).waitFor();
    await page.getByRole("button", { name: "Últimos 90 dias" }).click();
    // Pressed right after the longer period, whose answer may still be on its way and must not
    // replace that of the 7 days.
    await page.getByRole("button", { name: "Últimos 7 dias" }).click();
    await page.waitForFunction(() => !document.querySelector("[aria-busy=true]"));
    const week = Number(await total.textContent());
    await page.getByRole("button", { name: "Últimos 90 dias" }).click();
    // Had the late answer won, week would already hold the figure of 90 days, and no greater one
    // would ever come.
    await page.waitForFunction(
      (before) => Number(document.querySelector(".kpi-card__value")?.textContent) > before,
      week,
    );
    // Nothing may be wider than the phone's screen, or the page would scroll sideways.
    assert.ok(await page.evaluate(() => document.documentElement.scrollWidth <= innerWidth));
    await page.context().close();
  });
});
