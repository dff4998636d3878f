/*
 * Runs the wizard against a local test server, so the checks cover real requests as well as the
 * state on screen. Before each test come a fresh server, store and login, and `answer` decides
 * what the server replies. A test steers the wizard through `start`, `next` and `back`, then
 * compares the recorded calls, the stores and what `closed` received.
 */
import { createPinia, setActivePinia } from "pinia";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { createApp } from "vue";
import type { Router } from "vue-router";
import { settings } from "@/core/settings";
import { useAppStore } from "@/core/stores/app";
import { useConfigStore } from "@/core/stores/config";
import { fillIdentity } from "@/core/config/companyLookup";
import { installServiceBase } from "@/core/services/BaseService";
import { startTestServer, type TestAnswer, type TestRequest } from "@/core/services/testServer";
import { useOnboarding } from "./useOnboarding";

let server: Awaited<ReturnType<typeof startTestServer>>;
let answer: (request: TestRequest) => TestAnswer;
const closed = vi.fn();
const calls = () => server.requests.map(({ method, url }) => `${method} ${url}`);

beforeEach(async () => {
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  vi.stubGlobal("sessionStorage", { setItem() {}, removeItem() {} });
  closed.mockReset();
  // By default a GET returns a stored company and other methods echo the config they were sent, so
  // a successful save brings back what was typed.
  answer = ({ method, body }) => ({
    body: method === "GET" ? { config: { id: "loja", nome: "Loja" } } : { config: body?.config },
  });
  // The arrow looks `answer` up at each request; passing `answer` itself would fix the first one,
  // and tests could not swap it midway.
  server = await startTestServer((request) => answer(request));
  settings.serverUrl = server.address;
  setActivePinia(createPinia());
  const store = useAppStore();
  store.setInfoLogin({ token: "t", settings: { metadata: { cor: "azul" } } });
  store.setCurrentOrg({ id: "loja", permissions: { "*": true } });
  installServiceBase(createApp({}), store, {} as Router);
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  server.close();
});

function start() {
  const wizard = useOnboarding(closed);
  wizard.open();
  return wizard;
}

it("goes on after a failed save, says so, and keeps what was typed for another try", async () => {
  const wizard = start();
  await wizard.next();
  wizard.company.value!.record.nome = "Padaria Nova";
  const works = answer;
  answer = () => ({ status: 500, body: { code: "X", message: "Servidor em manutenção" } });
  await wizard.next();
  expect([wizard.step.value.id, wizard.saveFailure.value]).toEqual(["seed-data", "Servidor em manutenção"]);

  answer = works;
  await wizard.back();
  expect(wizard.company.value!.record.nome).toBe("Padaria Nova");
  await wizard.next();
  expect(wizard.saveFailure.value).toBe("");
  expect(useConfigStore().config.nome).toBe("Padaria Nova");
  // One GET although the company step is entered twice: going back keeps the loaded record. The
  // two POSTs are the failed save and the retry.
  expect(calls()).toEqual(["GET /api/config", "POST /api/config", "POST /api/config"]);
});

it("never saves what was not loaded, nor what the form refuses", async () => {
  const works = answer;
  answer = () => ({ status: 500, body: { message: "Fora do ar" } });
  const wizard = start();
  await wizard.next();
  expect(wizard.loadFailure.value).toBe("Fora do ar");
  await wizard.next();
  expect(wizard.step.value.id).toBe("seed-data");
  // With nothing loaded there is nothing to save, so leaving the step sends no POST.
  expect(calls()).toEqual(["GET /api/config"]);

  answer = works;
  await wizard.back();
  // A refusal by the form leaves no failure message, and that keeps the wizard on this step,
  // unlike a server error.
  wizard.company.value!.formValidation = { validate: () => false };
  await wizard.next();
  expect(wizard.step.value.id).toBe("company");
});

it.each([
  ["left at the start", 0, false],
  ["finished", 2, true],
])("marks the first steps as done when they are %s", async (_, steps, isFinished) => {
  // Without the permission, the steps about the company are not there.
  useAppStore().setCurrentOrg({ id: "loja", permissions: {} });
  // The steps left are welcome, tour and done, so two moves from index 0 reach the last one.
  const wizard = start();
  for (let i = 0; i < steps; i++) await wizard.next();
  await wizard.finishOnboarding();
  expect(calls()).toEqual(["POST /api/onboarding/complete"]);
  expect(useAppStore().infoLogin.settings?.metadata).toEqual({
    cor: "azul",
    onboardingCompleted: expect.stringMatching(/^20/),
  });
  expect(closed.mock.calls).toEqual([[isFinished]]);
});

it("does not open again for a newcomer, who has no settings yet", async () => {
  const store = useAppStore();
  store.setInfoLogin({ ...store.infoLogin, settings: undefined });
  await start().finishOnboarding();
  expect(store.infoLogin.settings?.metadata?.onboardingCompleted).toMatch(/^20/);
});

it("takes names and places from a lookup where nothing was typed, and no taxes", () => {
  // The typed name wins, the empty `endUf` is filled, and the missing `telefone` comes from
  // `telefone1`; `simples` is left out.
  const record = { nome: "Minha loja", endUf: "" };
  fillIdentity(record, { nome: "OUTRA LTDA", uf: "MG", telefone1: "313222", simples: true });
  expect(record).toEqual({ nome: "Minha loja", endUf: "MG", telefone: "313222" });
});
