// Records the videos of the training: `npm run lessons`, or with names of lessons only those.
import { mkdir, writeFile } from "node:fs/promises";
import { startGateway } from "../../gateway/gateway.ts";
import { password, user } from "../../gateway/testData.ts";
import { launch } from "../browser.ts";
import { scenes } from "./scenes.ts";
import { decorate, makeStage, record, SCALE, size } from "./stage.ts";

const folder = new URL("../../public/aulas/", import.meta.url);
/**
 * Lesson ids from the command line; with none given, all scenes are recorded.
 */
const wanted = process.argv.slice(2);

/**
 * Port 0 lets the system pick a free port, so the address is read from the gateway afterwards.
 */
const gateway = await startGateway({ port: 0, dataFolder: process.env.ORBIVA_DATA!, email: user, password });
const browser = await launch();
await mkdir(folder, { recursive: true });

// One gateway serves the scenes in turn, so what one of them saves is still there for those after
// it.
for (const [id, { path = "/", play }] of Object.entries(scenes)) {
  if (wanted.length && !wanted.includes(id)) continue;
  const context = await browser.newContext({
    locale: "pt-BR",
    timezoneId: "America/Sao_Paulo",
    viewport: size,
    deviceScaleFactor: SCALE,
  });
  // Must be added before the first page opens; it then runs again at each page load, so pointer
  // and caption survive navigation.
  await context.addInitScript(decorate);
  const page = await context.newPage();
  page.setDefaultTimeout(10_000);
  await page.goto(`${gateway.address}/login`);
  await page.getByRole("textbox", { name: "E-mail" }).fill(user);
  await page.getByLabel("Senha", { exact: true }).fill(password);
  await page.keyboard.press("Enter");
  await page.waitForURL((address) => address.pathname !== "/login");
  await page.goto(gateway.address + path);
  // Brings the pointer into view and lets the page settle before recording starts, which also
  // keeps the login out of the video.
  await page.mouse.move(size.width / 2, size.height / 2);
  await page.waitForTimeout(2500);
  const finish = await record(page);
  await play(makeStage(page));
  const video = await finish();
  await writeFile(new URL(`${id}.webm`, folder), video);
  console.log(`${id}: ${Math.round(video.length / 1024)} kB`);
  await context.close();
}

await browser.close();
await gateway.close();
