import { describe, it } from "vitest";
import { chromium, type Browser, type ElementHandle, type FrameLocator, type Page } from "playwright-core";
import { browserOptions, openContext, without } from "./browser.ts";
import { password, user, useSystem } from "./system.ts";

const system = useSystem();

/** Cameras and microphones are played by the browser. */
async function withMedia(work: (browser: Browser) => Promise<void>) {
  const browser = await chromium.launch({
    ...browserOptions,
    args: [
      ...browserOptions.args,
      "--use-fake-device-for-media-stream",
      "--use-fake-ui-for-media-stream",
      "--autoplay-policy=no-user-gesture-required",
      without("WebRtcHideLocalIpsWithMdns"),
    ],
  });
  try {
    await work(browser);
  } finally {
    await browser.close();
  }
}

const open = async (browser: Browser, address: string) => {
  const page = await (await openContext(browser)).newPage();
  await page.goto(address);
  return page;
};

async function openConsole(browser: Browser, name = user): Promise<Page> {
  const page = await open(browser, `${system.url}/login`);
  await page.getByRole("textbox", { name: "E-mail" }).fill(name);
  await page.getByLabel("Senha", { exact: true }).fill(password);
  await page.keyboard.press("Enter");
  await page.waitForURL((address) => address.pathname !== "/login");
  const isPresent = page.waitForResponse("**/operators/presence");
  await page.goto(`${system.url}/atendimentos`);
  await page.locator(".card").first().waitFor();
  await isPresent;
  return page;
}

const siteAddress = (path: string) => `http://site.localhost:${new URL(system.url).port}${path}`;
const chatOf = (page: Page): FrameLocator => page.frameLocator('iframe[title="Chat"]');
const messageField = (chat: FrameLocator) => chat.getByLabel("Mensagem", { exact: true });

async function begin(page: Page, name: string) {
  const chat = chatOf(page);
  await chat.getByRole("button", { name: /Abrir o chat/ }).click();
  await chat.getByLabel("Seu nome").fill(name);
  await chat.getByRole("button", { name: "Começar a conversa" }).click();
  await messageField(chat).waitFor();
  return chat;
}

describe("a visitor of the company's site", () => {
  it("is seen with his way, writes, and talks by video while he goes on reading", () =>
    withMedia(async (browser) => {
      const staff = await openConsole(browser);
      const visitor = await open(
        browser,
        siteAddress("/produtos?utm_source=revista&utm_medium=cpc&utm_campaign=natal"),
      );
      const chat = await begin(visitor, "Ana Beatriz");
      await messageField(chat).fill("Tem queijo para hoje?");
      await messageField(chat).press("Enter");
      await staff
        .locator(".rings article", { hasText: "Ana Beatriz" })
        .getByRole("button", { name: "Aceitar" })
        .click();
      await staff
        .locator(".site", { hasText: "natal" })
        .getByRole("link", { name: /Produtos/ })
        .waitFor();
      await staff.getByPlaceholder(/Escreva uma mensagem/).fill("Tem sim. Quer ver?");
      await staff.keyboard.press("Enter");
      await chat.getByText("Tem sim. Quer ver?").waitFor();

      await staff.getByRole("button", { name: "Ligar para o cliente" }).click();
      await staff.getByRole("menuitem", { name: "Chamada de vídeo" }).click();
      await chat.getByRole("button", { name: "Atender" }).click();
      const panel = staff.getByRole("region", { name: /Chamada de vídeo com Ana/ });
      await panel.getByText(/^0:0\d$/).waitFor();
      await chat.getByText(/^0:0\d$/).waitFor();
      // The first picture comes a moment after the sound.
      await staff.waitForFunction(
        (video) => video.videoWidth > 0,
        (await panel.locator("video").first().elementHandle()) as ElementHandle<HTMLVideoElement>,
      );

      // Another page of the site, and another screen of the system: the call goes on.
      await visitor.getByRole("link", { name: "Contato" }).click();
      await staff.getByRole("button", { name: "Agenda" }).first().waitFor();
      await chatOf(visitor)
        .getByText(/^0:0\d$/)
        .waitFor();
      await panel.getByRole("button", { name: "Desligar", exact: true }).click();
      await chatOf(visitor)
        .getByText(/Chamada de vídeo \(0:\d\d\)/)
        .waitFor();
      await staff
        .getByText(/Chamada de vídeo \(0:\d\d\)/)
        .first()
        .waitFor();
    }));
});

describe("the company's telephone line", () => {
  it("rings for all until one says yes, rings on if his microphone fails, and says when the other line is busy", () =>
    withMedia(async (browser) => {
      const [staff, bruno, phone] = [
        await openConsole(browser),
        await openConsole(browser, "bruno@serraazul.example"),
        await open(browser, `${system.url}/telefone`),
      ];
      await phone.getByText("Pronto para ligações").waitFor();
      await phone.getByLabel("Este aparelho é de").selectOption("31991110003");
      await phone.getByRole("button", { name: "Ligar para a empresa" }).click();
      const rings = (page: Page) => page.getByRole("alertdialog", { name: /Ligação com Luciana/ });
      await rings(staff).waitFor();
      await bruno.evaluate(() => {
        navigator.mediaDevices.getUserMedia = () =>
          new Promise((_, refuse) => addEventListener("refuse", () => refuse(new DOMException("", "NotAllowedError"))));
      });
      await rings(bruno).getByRole("button", { name: "Atender" }).click();
      await rings(staff).waitFor({ state: "detached" });
      await bruno.evaluate(() => dispatchEvent(new Event("refuse")));
      await bruno.getByText("O navegador não tem permissão para usar o microfone.").waitFor();
      await rings(staff).getByRole("button", { name: "Atender" }).click();
      await rings(bruno).waitFor({ state: "detached" });
      const panel = staff.getByRole("region", { name: /Ligação com Luciana/ });
      await panel.getByText(/^0:0\d$/).waitFor();
      await phone.getByText("Em ligação").waitFor();
      await phone.getByRole("button", { name: "Desligar" }).click();
      await panel.waitFor({ state: "detached" });

      await phone.getByLabel("linha ocupada").check();
      await staff.getByRole("button", { name: "Ligar para o cliente" }).click();
      await staff.getByRole("menuitem", { name: /Ligar para \(31\)/ }).click();
      await staff.getByText("A linha está ocupada.").waitFor();
      await staff.getByText("Ligação não completada (ocupado)").waitFor();
    }));
});

it("customers who are signed in to the portal are known in its chat, which leaves with them", () =>
  withMedia(async (browser) => {
    const page = await open(browser, `${system.url}/portal/login?empresa=serra-azul`);
    await page.getByLabel("E-mail, CPF ou CNPJ").fill("rita.campos@cliente.example");
    await page.getByLabel("Senha", { exact: true }).fill(password);
    await page.getByRole("button", { name: "Entrar" }).click();
    const chat = chatOf(page);
    await chat.getByRole("button", { name: /Abrir o chat/ }).click();
    await messageField(chat).fill("Quanto custa a renovação?");
    await messageField(chat).press("Enter");
    const staff = await openConsole(browser);
    await staff.getByRole("tab", { name: "Todas" }).click();
    await staff
      .locator(".card", { hasText: "Rita Campos" })
      .filter({ hasText: /renovação|Recebemos/ })
      .first()
      .waitFor();
    await page.getByRole("button", { name: "Sair" }).click();
    await page.locator('iframe[title="Chat"]').waitFor({ state: "detached" });
  }));
