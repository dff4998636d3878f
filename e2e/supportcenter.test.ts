/*
 * Plays both sides of a support chat: operators in signed-in windows, and customers who write and
 * read through a page of their own. openCustomers gives the customers' side, while the small
 * helpers after it find the card, the text box and the sent messages on an operator's page.
 * Several journeys write as a customer, answer as an operator, and then compare what the operator
 * sees with what reached the customer. They share one system and its data, so messages of an
 * earlier journey are still there in a later one.
 */
import assert from "node:assert/strict";
import { describe, it } from "vitest";
import type { Page } from "playwright-core";
import { desktop, phone, useSystem } from "./system.ts";

const system = useSystem();
const PHOTO = "iVBORw0KGgoAAAANSUhEUgAAAAoAAAAKCAIAAAACUFjqAAAAEklEQVR4nGP8z4APMOGVHbHSAEEsAROxCnMTAAAAAElFTkSuQmCC";

/** The played customers write from their own page. */
async function openCustomers() {
  // Opened from the browser itself and not through system.open, so it is not closed after each
  // journey, and its faults are not collected. Whoever opens it calls close.
  const page = await system.browser.newPage();
  await page.goto(`${system.url}/clientes`);
  await page.locator("#people button").first().waitFor();
  // ask is a function of the customers' page, so the call goes there as source text.
  // JSON.stringify turns name and body into literals, which keeps quotes or line breaks in a
  // message from breaking that text.
  const ask = (name: string, body: object) =>
    page.evaluate(`ask(${JSON.stringify(name)}, ${JSON.stringify(body)})`) as Promise<{
      messages: { text: string; own: boolean }[];
    }>;
  return {
    // Customer 10 becomes "cliente-10". What stands in more is added to the message, such as
    // files.
    write: (customer: number, channel: string, text: string, more = {}) =>
      ask("write", { customer: `cliente-${customer}`, channel, text, ...more }),
    // Messages marked own are the customer's, so what remains is what the company sent him, in the
    // order of the list.
    sees: async (customer: number, channel: string) =>
      (await ask("list", { customer: `cliente-${customer}`, channel })).messages
        .filter(({ own }) => !own)
        .map(({ text }) => text),
    close: () => page.close(),
  };
}

/**
 * A part of the name is enough, and the first card wins when a customer has several conversations.
 */
const cardOf = (page: Page, name: string) =>
  page.locator(".card", { has: page.locator("strong", { hasText: name }) }).first();
/**
 * Finds the box while it writes to the customer. For an internal note the journeys look for
 * another placeholder.
 */
const field = (page: Page) => page.getByPlaceholder(/Escreva uma mensagem/);
/**
 * Compares with the text as shown, after formatting: "*8h*" has to be looked for as "8h".
 */
const own = (page: Page, text: string) => page.locator(".row.own", { hasText: text });

/**
 * Waits until the head shows the name. Without that, the next fill could still go into the box of
 * the conversation left behind.
 */
async function open(page: Page, name: string) {
  await cardOf(page, name).click();
  await page.locator(".head .name strong", { hasText: name }).waitFor();
}

const channel = "canal-balcao";

describe("customers who write", () => {
  it("ring for one operator after the other, get an answer, and read it", async () => {
    const customers = await openCustomers();
    const [helena, bruno] = await Promise.all([
      system.signIn(desktop),
      system.signIn({ ...desktop, user: "bruno@serraazul.example" }),
    ]);
    await Promise.all(
      [helena, bruno].map(async (page) => {
        // The wait is set up before the page loads, since the answer may come during the loading.
        // Both operators must be known as present before the customer writes, or there would be
        // nobody to whom the ring could pass.
        const isPresent = page.waitForResponse("**/operators/presence");
        await page.goto(`${system.url}/atendimentos`);
        await page.locator(".card").first().waitFor();
        await isPresent;
      }),
    );
    await customers.write(10, channel, "Vocês abrem no sábado?");
    const ring = (page: Page) => page.locator(".rings article", { hasText: "Otávio Brandão" });
    // Which operator is rung first is not fixed, so the race finds out and the roles follow from
    // it. The wait that loses goes on and is met later, when the ring passes to the other one.
    const first = await Promise.race([
      ring(helena)
        .waitFor()
        .then(() => helena),
      ring(bruno)
        .waitFor()
        .then(() => bruno),
    ]);
    const second = first === helena ? bruno : helena;
    // count does not wait: at this moment the second operator must not be ringing.
    assert.equal(await ring(second).count(), 0);
    await ring(first).getByRole("button", { name: "Recusar" }).click();
    await ring(second).getByRole("button", { name: "Aceitar (F4)" }).waitFor();
    await second.keyboard.press("F4");
    await second.getByText("Vocês abrem no sábado?").last().waitFor();

    await field(second).fill("Abrimos das *8h* às 13h.");
    await field(second).press("Enter");
    // The page shows the bold text without asterisks, while the customer's list below still holds
    // them. The pattern there is tied to the end only, so something may stand before the answer.
    await own(second, "Abrimos das 8h às 13h.").locator(".tick.read").waitFor();
    assert.match((await customers.sees(10, channel)).at(-1)!, /Abrimos das \*8h\* às 13h\.$/);

    // The colleague's note is for the team.
    await first.getByRole("tab", { name: "Todas" }).click();
    // This operator refused the ring, so she finds the conversation under "Todas" and has to join
    // it before she can write.
    await open(first, "Otávio Brandão");
    await first.getByRole("button", { name: "Entrar", exact: true }).click();
    await first.getByRole("button", { name: "Nota interna" }).click();
    await first.getByPlaceholder(/o cliente não vê/).fill("Cliente antigo");
    await first.keyboard.press("Enter");
    await second.locator(".row.note", { hasText: "Cliente antigo" }).waitFor();
    // Asked only after the note has shown up at the colleague's, so it has certainly reached the
    // server and its absence here means something.
    assert.equal(
      (await customers.sees(10, channel)).some((text) => text.includes("Cliente antigo")),
      false,
    );
    await customers.write(10, channel, "", {
      files: [{ name: "foto.png", contentType: "image/png", base64Content: PHOTO }],
    });
    await second.locator(".picture img").waitFor();
    await customers.close();
  });

  it("never get what was written for somebody else", async () => {
    const page = await system.signIn({ ...desktop, path: "/atendimentos" });
    const names = ["Luciana Teles", "Sofia Rezende", "Patrícia Lobo"];
    // Leaves three unsent drafts behind. The file below is attached while the last one,
    // Patrícia's, is open.
    for (const name of names) {
      await open(page, name);
      await field(page).fill(`Para ${name}`);
    }
    await page
      .locator("input[type=file]")
      .setInputFiles({ name: "tabela.txt", mimeType: "text/plain", buffer: Buffer.from("preços") });
    await page.getByText("tabela.txt").waitFor();
    await open(page, names[0]);
    assert.equal(await page.getByText("tabela.txt").count(), 0);
    assert.equal(await field(page).inputValue(), `Para ${names[0]}`);
    await field(page).press("Enter");
    // Typed key by key right behind Enter, while the first message may still be on its way. fill
    // would replace whatever is in the box and so hide a leftover. The box must end with exactly
    // "Continuo", neither emptied nor with the sent text back in it.
    await field(page).pressSequentially("Continuo");
    await own(page, `Para ${names[0]}`).locator(".tick").waitFor();
    assert.equal(await field(page).inputValue(), "Continuo");
    await open(page, names[2]);
    assert.equal(await page.getByText("tabela.txt").count(), 1);
    // Words for colleagues stay so, whatever is clicked before they leave.
    await page.getByRole("button", { name: "Nota interna" }).click();
    await page.getByPlaceholder(/o cliente não vê/).fill("Paga sempre atrasado");
    // This conversation is open already. The click must neither turn the note into a message to
    // the customer nor take the focus away, as Enter goes to whatever has it.
    await cardOf(page, names[2]).click();
    await page.keyboard.press("Enter");
    await page.locator(".row.note", { hasText: "Paga sempre atrasado" }).waitFor();
  });

  it("get a message once, though the line was cut when it left", async () => {
    const customers = await openCustomers();
    const page = await system.signIn({ ...desktop, path: "/atendimentos" });
    await open(page, "Luciana Teles");
    // The server does the work, and its answer is lost.
    let isCut = true;
    await page.route("**/messages", async (route) => {
      if (!isCut) return route.continue();
      // Cleared before the first await, so that just one request is cut and the repeated one goes
      // through.
      isCut = false;
      await route.fetch();
      await route.abort("internetdisconnected");
    });
    await field(page).fill("Sai hoje às 15h");
    await field(page).press("Enter");
    await field(page).pressSequentially("E chega");
    // The aborted request has no response, so this one belongs to a later attempt.
    await page.waitForResponse((response) => response.url().endsWith("/messages") && response.ok());
    await own(page, "Sai hoje às 15h").locator(".tick").waitFor();
    assert.equal(await own(page, "Sai hoje às 15h").count(), 1);
    assert.equal(await field(page).inputValue(), "E chega");
    const seen = (await customers.sees(3, "canal-instagram")).filter((text) => text.includes("Sai hoje às 15h"));
    // The server got the message twice, once by route.fetch and once by the repetition, and the
    // customer must still have it once.
    assert.equal(seen.length, 1);
    await customers.close();
  });

  it("are answered from a small window while the operator works elsewhere", async () => {
    const page = await system.signIn({ ...desktop, path: "/atendimentos" });
    await open(page, "Ana Beatriz Moura");
    await page.getByRole("button", { name: "Mais ações" }).last().click();
    // Listens before the click, as the new window may open at once.
    const opening = page.context().waitForEvent("page");
    await page.getByText("Abrir em janela própria").click();
    const small = await opening;
    await small.locator("strong", { hasText: "Ana Beatriz Moura" }).waitFor();
    await page.getByRole("tab", { name: "Início" }).click();
    await field(small).fill("Entregamos, sim.");
    await field(small).press("Enter");
    await own(small, "Entregamos, sim.").waitFor();
    // Left unsent on purpose: the draft has to move to the main window when the conversation is
    // brought back.
    await field(small).fill("Qual é o seu bairro?");
    await page.getByRole("tab", { name: /Atendimento/ }).click();
    await page.getByRole("button", { name: "Trazer de volta" }).click();
    await own(page, "Entregamos, sim.").waitFor();
    assert.equal(await field(page).inputValue(), "Qual é o seu bairro?");
    await page.close();
  });
});

/** Joins the open conversation with that of somebody else. */
async function mergeWith(page: Page, name: string) {
  // Expects the conversation that is to take in the other one to be open. The first hit of the
  // search is chosen, so the name must lead to the right one.
  await page.getByRole("button", { name: "Mais ações" }).click();
  await page.getByRole("menuitem", { name: "Vincular ou mesclar" }).click();
  await page.getByLabel("Buscar outra conversa").fill(name);
  await page.getByRole("dialog").getByRole("radio").first().click();
  // Exact, because a loose match would also fit a name such as "Vincular ou mesclar".
  await page.getByRole("button", { name: "Mesclar", exact: true }).click();
}

it("a conversation is merged into another and comes apart again", async () => {
  const page = await system.signIn({ ...desktop, path: "/atendimentos" });
  await page.getByLabel("Buscar conversas").fill("Heloísa");
  await cardOf(page, "Heloísa Matos").waitFor();
  // Heloísa has two conversations, which only the text on their cards tells apart.
  await page.locator(".card", { hasText: "Heloísa Matos" }).filter({ hasText: "Esperamos por você" }).click();
  await page.getByText("Bom dia! Vocês abrem no sábado?").waitFor();
  await mergeWith(page, "Heloísa");
  await page.locator(".chat-view").getByText("Quero encomendar queijo canastra").waitFor();
  await page.getByRole("button", { name: "Desfazer" }).click();
  await page.getByRole("button", { name: "Sim" }).click();
  // Looked for in the chat alone, since the same words stand on the card of the conversation that
  // has come apart.
  await page.locator(".chat-view").getByText("Quero encomendar queijo canastra").waitFor({ state: "detached" });
  await page.locator(".card", { hasText: "Heloísa Matos" }).filter({ hasText: "Quero encomendar" }).waitFor();
});

it("in a conversation of two people the answer goes to whoever wrote last, and asks before it changes hands", async () => {
  const customers = await openCustomers();
  await customers.write(9, channel, "Bom dia, quanto devo?");
  await customers.write(10, channel, "Oi, aqui é o Otávio");
  const page = await system.signIn({ ...desktop, path: "/atendimentos" });
  await page.getByRole("tab", { name: "Todas" }).click();
  await open(page, "Vera Lúcia Dias");
  await mergeWith(page, "Otávio");
  await page.locator(".chat-view").getByText("Oi, aqui é o Otávio").waitFor();
  // Customer 9 is Vera and 10 is Otávio. She writes last, so the answer is begun for her; his
  // message then moves the direction to him before Enter is pressed.
  await customers.write(9, channel, "Alguém aí?");
  await page.locator(".modes .way", { hasText: "Vera" }).waitFor();
  await field(page).fill("Você deve R$ 1.240,00.");
  await customers.write(10, channel, "E eu?");
  await page.locator(".modes .way", { hasText: "Otávio" }).waitFor();
  await field(page).press("Enter");
  await page.getByText(/Otávio Brandão escreveu enquanto você respondia/).waitFor();
  // "Não" sends nothing and leaves the text in the box, so it can go to Vera once she is chosen by
  // hand.
  await page.getByRole("alertdialog").getByRole("button", { name: "Não" }).click();
  await page.locator(".modes .way").click();
  await page.getByRole("menuitemradio", { name: /Vera/ }).first().click();
  await field(page).press("Enter");
  await own(page, "Você deve R$ 1.240,00.").locator(".tick.read").waitFor();
  const has = async (customer: number) =>
    (await customers.sees(customer, channel)).some((text) => text.includes("1.240,00"));
  // The amount must have reached Vera and not Otávio.
  assert.deepEqual([await has(9), await has(10)], [true, false]);
  await customers.close();
});

it("an answer leaves once, whoever presses Enter again or goes on while the way to the customer is still being read", async () => {
  const customers = await openCustomers();
  await customers.write(7, channel, "Quanto custa a cesta?");
  const page = await system.signIn({ ...desktop, path: "/atendimentos" });
  await page.getByRole("tab", { name: "Todas" }).click();
  // Holds the reply channels back for a second, so that both presses of Enter and the change of
  // conversation can fall into the time when the way is not yet known.
  await page.route("**/reply-channels", async (route) => {
    await new Promise((done) => setTimeout(done, 1000));
    await route.continue();
  });
  await open(page, "Patrícia Lobo");
  await field(page).fill("Custa R$ 80.");
  for (const _ of [1, 2]) await field(page).press("Enter");
  await open(page, "Luciana Teles");
  await open(page, "Patrícia Lobo");
  await own(page, "Custa R$ 80.").locator(".tick.read").waitFor();
  assert.equal((await customers.sees(7, channel)).filter((text) => text.includes("Custa R$ 80.")).length, 1);
  // What was chosen for one answer does not hold once she has written where she reads.
  const way = page.locator(".modes .way");
  await way.click();
  await page.getByRole("menuitemradio", { name: /oficial/ }).click();
  // The choice must be seen to hold first; only then does the change to "balcão" below come from
  // the customer's new message.
  await way.getByText("oficial").waitFor();
  await customers.write(7, channel, "E o prazo?");
  await way.getByText("balcão").waitFor();
  await page.close();
  await customers.close();
});

it("what was being written in a conversation goes with it when it is deleted", async () => {
  const page = await system.signIn({ ...desktop, path: "/atendimentos" });
  // dispatchEvent gives false when a listener has called preventDefault. True here thus means that
  // the page would ask before it is left.
  const isAsked = () => page.evaluate(() => !dispatchEvent(new Event("beforeunload", { cancelable: true })));
  await open(page, "Luciana Teles");
  await field(page).fill("Fica para depois");
  await page.getByLabel("Título do atendimento").fill("Cesta");
  assert.equal(await isAsked(), true);
  await page.getByRole("button", { name: "Mais ações" }).click();
  await page.getByText("Excluir", { exact: true }).click();
  await page.getByRole("alertdialog").getByRole("button").last().click();
  await page.getByText(/^Atendimento .* excluído$/).waitFor();
  // A draft or title kept for the deleted conversation would make the page go on asking.
  assert.equal(await isAsked(), false);
  await page.context().close();
});

it("a phone shows one thing at a time", async () => {
  const page = await system.signIn({ ...phone, path: "/atendimentos" });
  await open(page, "Sofia Rezende");
  // isVisible answers at once, and is false for a card that is hidden as well as for one that is
  // gone.
  assert.equal(await cardOf(page, "Sofia Rezende").isVisible(), false);
  await field(page).fill("Bom dia");
  await page.getByRole("button", { name: "Enviar", exact: true }).click();
  await own(page, "Bom dia").locator(".tick").waitFor();
  await page.getByRole("button", { name: "Voltar às conversas" }).click();
  await cardOf(page, "Sofia Rezende").waitFor();
});
