/*
 * Drives the connector service against a real connector, started for each test on its own port
 * with a folder of its own. The service keeps what it learnt in module state, so the modules are
 * loaded afresh each time and `open` has to set the address before a service object is built.
 * `simulate` tells the connector how its devices shall behave, and `printed` reads back what
 * reached its print folder. Two tests put a fake answer into the HTTP client instead, and the last
 * one talks to the connector directly, since it checks origins and methods.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { AxiosError } from "axios";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { startConnector } from "../../../scripts/connector.js";

let folder: string;
let connector: Awaited<ReturnType<typeof startConnector>>;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "orbiva-connector-"));
  // Port 0 lets the system pick a free port, so a connector already running on the machine is not
  // in the way; the real address is read from `connector.address`.
  connector = await startConnector({ port: 0, folder });
  // Every test is a page of its own.
  vi.resetModules();
});

// The connector closes before its folder is deleted, so that it no longer works in a folder that
// is gone.
afterEach(async () => {
  vi.restoreAllMocks();
  await connector.close();
  rmSync(folder, { recursive: true });
});

/**
 * Settings and service are imported after the module reset, so both belong to the same fresh set
 * of modules. The address is set first because the service's constructor reads it and sends its
 * probe at once.
 */
async function open() {
  const { settings } = await import("@/core/settings");
  settings.connectorUrl = connector.address;
  return import("./CorvaneService");
}

const simulate = (wishes: object) =>
  fetch(`${connector.address}/api/simulador`, { method: "POST", body: JSON.stringify(wishes) });
/**
 * Latin-1 turns each byte into one character, so a binary print can be compared as text.
 */
const printed = () => readdirSync(connector.prints).map((name) => readFileSync(join(connector.prints, name), "latin1"));

it("knows the machine and its devices", async () => {
  const { CorvaneService } = await open();
  // The devices are set before a service exists, because the probe in its constructor already
  // reads them.
  await simulate({ gaveta: false, peso: 1.235 });
  // Waiting for the id also waits for the probe; only then do the getters below have something to
  // show.
  expect(await new CorvaneService().idDaMaquina()).toMatch(/^[\w-]{36}$/);
  // What one service learnt, every other one knows at once.
  const { suportado, balancaLigada, gavetaDinheiroLigada, painelUrl } = new CorvaneService();
  // `suportado` follows from the id that the probe stored, so it is true here without a Windows
  // browser.
  expect({ suportado, balancaLigada, gavetaDinheiroLigada, painelUrl }).toEqual({
    suportado: true,
    balancaLigada: true,
    gavetaDinheiroLigada: false,
    painelUrl: connector.address,
  });
  expect(await new CorvaneService().lePeso()).toBe(1.235);
  await expect(new CorvaneService().abreGaveta()).rejects.toMatchObject({
    message: "A gaveta de dinheiro está desligada.",
  });
});

it("prints labels, and receipts after their document", async () => {
  const { CorvaneService } = await open();
  const corvane = new CorvaneService();
  await corvane.imprimeEtiqueta({ campos: [], dados: [{ nome: "Café" }] });
  // A string is passed on as base64 without conversion. The receipt becomes a print of its own
  // after the PDF, hence four prints from three calls.
  await corvane.imprimirPdf(btoa("%PDF-1.7 cupom"), ["VIA DO CLIENTE"]);
  await corvane.imprimeNfce("<nfeProc/>");
  expect(printed()).toEqual([expect.stringContaining('"dados"'), "%PDF-1.7 cupom", "VIA DO CLIENTE", "<nfeProc/>"]);
});

it("charges the card once for each call, and cancels by the receipt", async () => {
  const { CorvaneService } = await open();
  const corvane = new CorvaneService();
  const sale = () => corvane.crt(50, "", "credito", "estabelecimento", 2);
  // Both calls are equal and under way together. Were they joined like equal reads, they would
  // share one answer and one `transacaoId`, and the second sale would go unpaid.
  const [first, second] = await Promise.all([sale(), sale()]);
  expect(first).toMatchObject({
    statusTransacao: "APROVADA",
    comprovanteViaCliente: expect.stringContaining("EM 2 VEZES"),
  });
  expect(second.transacaoId).not.toBe(first.transacaoId);

  expect(await corvane.confirmaTransacoesTef(first)).toEqual({ status: "CONFIRMADA" });
  // The payment carries no transaction id: the receipt text alone has to lead to the charge.
  const payment = { cartaoComprovante: first.comprovanteViaCliente };
  await corvane.cancelaTransacaoTef(payment);
  await expect(corvane.cancelaTransacaoTef(payment)).rejects.toMatchObject({
    message: "Essa transação já foi cancelada.",
  });

  // A refused card is a normal answer and resolves; only a terminal that cannot work rejects.
  await simulate({ cartao: "recusa" });
  expect(await sale()).toMatchObject({ statusTransacao: "RECUSADA" });
  await simulate({ cartao: "falha" });
  await expect(sale()).rejects.toMatchObject({ message: "O terminal de cartão não está conectado." });
});

it("charges once under a key, also when the answer gets lost, and undoes what nobody confirmed", async () => {
  const { CorvaneService } = await open();
  const corvane = new CorvaneService();
  const sale = (key: string) => corvane.crt(50, "", "debito", "estabelecimento", 1, key);
  // The connector charges here but its answer does not arrive, so the call rejects although the
  // charge exists.
  await simulate({ cartao: "perde" });
  await expect(sale("a")).rejects.toThrow();
  // `viaUnica` is switched on only after the first charge. The missing single receipt below
  // therefore shows that key "a" brought back the old answer, "000001", and made no new charge.
  await simulate({ cartao: "aprova", viaUnica: true });
  const found = await sale("a");
  expect([found.transacaoId, found.comprovanteViaUnica]).toEqual(["000001", undefined]);
  await corvane.desfazTransacaoTef("a");
  // A key without a charge resolves quietly, so a caller may undo without knowing whether the
  // charge came about.
  await corvane.desfazTransacaoTef("nothing");
  await expect(corvane.confirmaTransacoesTef(found)).rejects.toMatchObject({
    message: expect.stringContaining("não tem essa transação"),
  });
  // The number goes from "000001" to "000002", so the repeated call under "a" used up none.
  const next = await sale("b");
  expect([next.transacaoId, next.comprovanteViaUnica]).toEqual(["000002", expect.stringContaining("VIA ÚNICA")]);
  await corvane.confirmaTransacoesTef(next);
  await expect(corvane.desfazTransacaoTef("b")).rejects.toMatchObject({
    message: expect.stringContaining("já foi confirmada"),
  });
});

it("does without a connector", async () => {
  const { CorvaneService, corvaneErrorMessage } = await open();
  const { httpClient } = await import("@/core/services/http");
  // The fake must be in place before the service is built, since the constructor already sends a
  // request.
  vi.spyOn(httpClient, "request").mockRejectedValue(new AxiosError("Network Error", AxiosError.ERR_NETWORK));
  const corvane = new CorvaneService();
  expect(await corvane.idDaMaquina()).toBe("");
  // The label dialog offers the installer when it reads these words.
  await expect(corvane.imprimeEtiqueta({})).rejects.toMatchObject({
    message: expect.stringContaining("com o servidor"),
  });
  await expect(corvane.imprimirPdf("")).rejects.toMatchObject({ code: "NO_RESPONSE" });

  // For this code the technical message is replaced; otherwise the connector's own words are kept,
  // and an empty failure gets a general text.
  expect(corvaneErrorMessage({ code: "NO_RESPONSE", message: "Network Error" })).toContain("não respondeu a tempo");
  expect(corvaneErrorMessage({ message: "Sem papel" })).toBe("Sem papel");
  expect(corvaneErrorMessage({})).toBe("Falha na comunicação com o Corvane.");
});

it("takes another program at the same port for no connector", async () => {
  const { CorvaneService } = await open();
  const { httpClient } = await import("@/core/services/http");
  // The status is 200, but the body is text and no object, which the probe takes as a failure.
  vi.spyOn(httpClient, "request").mockResolvedValue({ status: 200, data: "<html>Outro programa</html>" });
  const corvane = new CorvaneService();
  // The id is awaited first in the array, so `online` is read after the probe has ended.
  expect([await corvane.idDaMaquina(), corvane.online]).toEqual(["", false]);
});

it("obeys pages of this machine only, and no mere link", async () => {
  // Plain `fetch` is used because the service cannot choose its origin or method.
  const ask = (path: string, init?: RequestInit) => fetch(connector.address + path, init).then(({ status }) => status);
  expect(await ask("/api/gaveta/abre", { method: "POST", headers: { Origin: "https://outro.example" } })).toBe(403);
  // Without options `fetch` sends a GET, as following a link does; the drawer opens by POST only.
  expect(await ask("/api/gaveta/abre")).toBe(405);
  expect(await ask("/api/gaveta/abre", { method: "POST", headers: { Origin: "http://localhost:3000" } })).toBe(200);
});
