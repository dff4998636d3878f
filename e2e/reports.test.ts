/*
 * Checks what leaves the system as a document: reports and their print window, the isolated page
 * that prints documents with scripts, files kept with a person, and dashboards for a chosen
 * period. Prints are started by calling the app's own $showReport inside the page, and the result
 * is read from the iframe in which it is drawn. Connection failures are produced by aborting one
 * request and then letting it through again.
 */
import assert from "node:assert/strict";
import { readFile } from "node:fs/promises";
import { describe, it } from "vitest";
import type { Page } from "playwright-core";
import { desktop, useSystem } from "./system.ts";

const system = useSystem();

/** Opens a print as any module does. */
const print = (page: Page, ...call: unknown[]) =>
  page.evaluate((args) => {
    // Vue keeps the mounted app on its root element, which gives access to the global method
    // without going through a screen.
    const { __vue_app__: app } = document.querySelector("#app") as unknown as {
      __vue_app__: { config: { globalProperties: { $showReport: (...args: unknown[]) => void } } };
    };
    app.config.globalProperties.$showReport(...args);
  }, call);
const sheet = (page: Page) => page.frameLocator("iframe.page-frame");

describe("reports and prints", () => {
  it("a shop moves a column in its own copy, makes it the default and prints from it", async () => {
    const page = await system.signIn({ ...desktop, path: "/ui/reports?name=PessoasLista" });
    await sheet(page).getByText("CPF/CNPJ").waitFor();
    await page.getByRole("button", { name: "Desenhar" }).click();
    await page.getByRole("button", { name: /^Tabela: Código/ }).click();
    // Index 1 is the second column. Moved to the left, it becomes the first one, which the
    // captions of the print show later.
    await page.getByRole("button", { name: "Ações da coluna" }).nth(1).click();
    await page.getByRole("menuitem", { name: "Mover para a esquerda" }).click();
    await page.getByRole("button", { name: "Salvar", exact: true }).click();
    // Saving must not touch the report that was opened: the change goes into a copy with a name of
    // its own.
    await page.getByText('salvo como "Lista de pessoas (cópia)"').waitFor();

    const copy = page.locator(".report-list__entry", { hasText: "Lista de pessoas (cópia)" });
    await copy.getByRole("button", { name: "Ações do relatório" }).click();
    await page.getByRole("menuitem", { name: "Definir como padrão" }).click();
    await page.getByText("foi definido como padrão").waitFor();

    // The call names no particular report, so the copy is used only because it has just been made
    // the default. The last argument becomes the title of the window and the name of the file.
    await print(page, "person_relatorios", [{ name: "Ana Prado", codigo: "77" }], null, "Escolhidas");
    const dialog = page.getByRole("dialog", { name: "Escolhidas" });
    const captions = dialog.frameLocator("iframe").locator("thead th");
    await captions.first().waitFor();
    // Nome before Código is the order of the copy. In the other order the print would have come
    // from the report as it was.
    assert.deepEqual((await captions.allTextContents()).slice(0, 2), ["Nome", "Código"]);

    // The download is awaited from before the clicks on, since it may begin before the last click
    // is reported as done.
    const [file] = await Promise.all([
      page.waitForEvent("download"),
      dialog
        .getByRole("button", { name: "Salvar como" })
        .click()
        .then(() => page.getByRole("menuitem", { name: "PDF" }).click()),
    ]);
    assert.equal(file.suggestedFilename(), "Escolhidas.pdf");
    // A PDF file begins with these five characters. The name alone would not show that the content
    // is one.
    assert.equal((await readFile(await file.path())).subarray(0, 5).toString(), "%PDF-");
  });

  it("a print without connection says so, and works at the next try", async () => {
    const page = await system.signIn(desktop);
    await page.route("**/api/reports/list", (route) => route.abort());
    await print(page, "person_relatorios", [{ name: "Ana Prado" }], null, "Lista");
    await page.getByText("Os relatórios não foram carregados").waitFor();
    // The same window must recover by its own button, so the request is let through without
    // loading the page again.
    await page.unroute("**/api/reports/list");
    await page.getByRole("button", { name: "Tentar de novo" }).click();
    await sheet(page).getByText("Ana Prado").waitFor();
  });

  it("documents with scripts print under the page's strict policy, out of its reach", async () => {
    const page = await system.signIn(desktop);
    const words = await page.evaluate(async () => {
      const { printPageUrl } = (await (await fetch("/settings.json")).json()) as { printPageUrl: string };
      const frame = document.createElement("iframe");
      // Without allow-same-origin the frame gets an origin of its own. Its scripts run, but
      // reaching for the parent's document throws an error.
      frame.setAttribute("sandbox", "allow-scripts allow-modals");
      frame.src = printPageUrl;
      const heard: unknown[] = [];
      // The listener is in place before the frame is added below, so the frame's first message
      // cannot be missed.
      const done = new Promise<void>((resolve) =>
        addEventListener("message", ({ source, data }) => {
          // Other windows and scripts may send messages too. Only those of this frame count.
          if (source !== frame.contentWindow) return;
          heard.push(data);
          // "seen" keeps the value 'apart' when the access throws. If it succeeded, the title of
          // the page would be sent instead and the comparison at the end would fail.
          const script =
            "let seen = 'apart'; try { seen = parent.document.title } catch {} parent.postMessage(seen, '*')";
          // The frame speaks first to say that it is ready, and only then is the document sent.
          // Its second message comes from the script within that document and ends the wait.
          if (data === "orbiva:print:ready")
            frame.contentWindow!.postMessage({ document: `<p>Oi</p><script>${script}</script>` }, "*");
          else resolve();
        }),
      );
      document.body.append(frame);
      await done;
      return heard;
    });
    assert.deepEqual(words, ["orbiva:print:ready", "apart"]);
  });
});

describe("files", () => {
  it("are added to a person, and a removed one stays away", async () => {
    const page = await system.signIn({ ...desktop, path: "/pessoas" });
    await page.getByRole("row", { name: /Adriana Barros/ }).dblclick();
    await page.getByRole("tab", { name: "Arquivos" }).click();
    const file = { name: "rg.txt", mimeType: "text/plain", buffer: Buffer.from("documento") };
    // Two files of the same content, told apart by name only: one is removed and the other must
    // stay.
    await page.locator(".file-manager input[type=file]").setInputFiles([file, { ...file, name: "cnh.txt" }]);
    await page.getByRole("button", { name: "Excluir cnh.txt" }).click();
    await page.getByRole("button", { name: "Sim" }).click();
    await page.getByRole("button", { name: "Excluir cnh.txt" }).waitFor({ state: "detached" });
    // Looks in the general list of files too, after a fresh load, so that the removal is not just
    // a matter of the person's own screen.
    await page.goto(`${system.url}/arquivos`);
    await page.getByText("rg.txt").waitFor();
    // The other file is already on the screen, so a count of 0 does not come from a list that is
    // still loading.
    assert.equal(await page.getByText("cnh.txt").count(), 0);
  });
});

it("every dashboard counts the days that one chooses oneself", async () => {
  const page = await system.signIn(desktop);
  for (const path of [
    "/atendimentos/painel",
    "/cobrancas/painel",
    "/contratos/painel",
    "/lojas/painel",
    "/marketing",
    "/mensagens/painel",
    "/portal-uso",
    "/rdo/painel",
  ]) {
    await page.goto(system.url + path);
    await page.getByRole("button", { name: "Personalizado" }).click();
    const apply = page.getByRole("button", { name: "Aplicar" });
    await page.getByLabel("De", { exact: true }).fill("14/12/2025");
    // A period needs both days, so with only the first one filled in there must be nothing to
    // apply yet.
    assert.ok(await apply.isDisabled(), `${path} waits for the second day`);
    await page.getByLabel("Até", { exact: true }).fill("20/12/2025");
    // Waits until no card is busy any more. An answer to the earlier period that came late could
    // otherwise be taken for the one to the chosen days.
    await page.locator(".kpi-card[aria-busy=true]").first().waitFor({ state: "detached" });
    // Before some calls the browser sends an OPTIONS request of its own. Its answer says nothing
    // about the figures and is passed over.
    const answered = page.waitForResponse((response) => response.request().method() !== "OPTIONS");
    await apply.click();
    assert.ok((await answered).ok(), path);
    await page.waitForLoadState("networkidle");
    assert.equal(await page.getByText("Os números não puderam ser carregados.").count(), 0, path);
  }
});
