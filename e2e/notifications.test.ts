import assert from "node:assert/strict";
import { describe, it } from "vitest";
import type { BrowserContext, Page } from "playwright-core";
import { desktop, useSystem } from "./system.ts";

const system = useSystem({ whole: true });
const bell = (page: Page, count: number) => page.getByRole("button", { name: `Notificações: ${count} não lidas` });

async function openWithWorker(path: string) {
  const page = await system.signIn({ ...desktop, path });
  await page.evaluate(() => navigator.serviceWorker.ready);
  return page;
}

/** No push service is asked: the browser itself hands the message to the worker. */
async function push(page: Page, message: object | string) {
  const session = await page.context().newCDPSession(page);
  const registration = new Promise<string>((resolve) =>
    session.on(
      "ServiceWorker.workerRegistrationUpdated",
      ({ registrations }) => registrations[0] && resolve(registrations[0].registrationId),
    ),
  );
  await session.send("ServiceWorker.enable");
  const data = typeof message === "string" ? message : JSON.stringify(message);
  await session.send("ServiceWorker.deliverPushMessage", {
    origin: system.url,
    registrationId: await registration,
    data,
  });
  await session.detach();
}

/** The titles of the notifications that stand on the device, once there are that many. */
const shown = (page: Page, count: number) =>
  page.evaluate(async (wanted) => {
    const registration = await navigator.serviceWorker.ready;
    for (let attempt = 0; attempt < 1200; attempt++) {
      const notifications = await registration.getNotifications();
      if (notifications.length === wanted) return notifications.map(({ title }) => title);
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
    throw new Error(`There are not ${wanted} notifications.`);
  }, count);

/**
 * The next notification, once it stands on the device. Whoever asks for the notifications a moment earlier makes the browser
 * forget this one.
 */
const nextShown = (context: BrowserContext) =>
  context.serviceWorkers()[0].evaluate(async () => {
    const { registration } = globalThis as unknown as {
      registration: { showNotification(title: string, options: object): Promise<void> };
    };
    const show = registration.showNotification.bind(registration);
    return new Promise<string>((resolve) => {
      registration.showNotification = async (title, options) => {
        await show(title, options);
        resolve(title);
      };
    });
  });

/** A click on the notification, as the browser tells the worker of it. */
const click = (context: BrowserContext) =>
  context.serviceWorkers()[0].evaluate(async () => {
    const worker = globalThis as unknown as {
      registration: { getNotifications(): Promise<unknown[]> };
      NotificationEvent: new (type: string, options: object) => Event;
      dispatchEvent(event: Event): void;
    };
    const [notification] = await worker.registration.getNotifications();
    worker.dispatchEvent(new worker.NotificationEvent("notificationclick", { notification, action: "" }));
  });

describe("service worker", () => {
  it("serves the second visit's files from its cache, and neither pages nor API answers", async () => {
    const page = await openWithWorker("/notificacoes");
    await page.reload();
    await bell(page, 3).waitFor();
    const sources = new Map<string, boolean>();
    page.on("response", (response) => sources.set(new URL(response.url()).pathname, response.fromServiceWorker()));
    await page.reload();
    await bell(page, 3).waitFor();
    const scripts = [...sources].filter(([path]) => path.startsWith("/assets/"));
    assert.ok(scripts.length > 5);
    assert.deepEqual(
      scripts.filter(([, fromWorker]) => !fromWorker),
      [],
    );
    assert.equal(sources.get("/notificacoes"), false);
    assert.equal(sources.get("/api/notifications/inbox"), false);
  });

  it("shows a push, and a click on it brings its page", async () => {
    const page = await openWithWorker("/notificacoes");
    await page.context().grantPermissions(["notifications"], { origin: system.url });
    const first = nextShown(page.context());
    await push(page, { title: "Tarde demais", expiresAt: 1000 });
    await push(page, { title: "Já à vista", actionUrl: "/notificacoes" });
    await push(page, { title: "Nova tag", body: "ATACADO", actionUrl: "/tags" });
    assert.equal(await first, "Nova tag");
    assert.deepEqual(await shown(page, 1), ["Nova tag"]);

    await click(page.context());
    await page.waitForURL("**/tags");
    await shown(page, 0);
  });
});

describe("inbox", () => {
  it("hears at once of a notice to the whole company", async () => {
    const reader = await system.signIn();
    await bell(reader, 3).waitFor();
    const writer = await system.signIn({ ...desktop, path: "/notificacoes/publicar" });
    await writer.getByLabel("Título").fill("Inventário no sábado");
    await writer.getByText("vão receber").waitFor();
    await writer.getByRole("button", { name: "Publicar", exact: true }).click();
    await writer.getByRole("alertdialog").getByRole("button", { name: "Publicar" }).click();
    await writer.getByRole("heading", { name: "Notificações" }).waitFor();

    await bell(reader, 4).click();
    await reader.getByRole("dialog").getByText("Inventário no sábado").click();
    await bell(reader, 3).waitFor();
  });
});
