/*
 * Checks how the AI functions choose a connection, speak with a model over HTTP and bring its
 * answer into shape. Two companies are made once and shared, so connections added by one test
 * remain for the next, and the first test has to run while the company has none. The second test
 * runs a small HTTP server in place of a model and records what it is asked. The remaining tests
 * call plain functions and need no company.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { AiGatewaySchema, type AiGatewayJson } from "#schema/ai/gateway/gateway_pb.js";
import type { IntegrationJson } from "#schema/integrations/integrations_pb.js";
import type { Context } from "../../core/context.ts";
import { switchCounterpart } from "../../core/counterparts.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { playedKey } from "../integrations/shared/playedProviders.ts";
import { fitShape } from "./shared/shape.ts";
import { readLines } from "./shared/words.ts";

let shop: TestCompanies;
let ana: Context;
beforeAll(async () => {
  // The second company gets no connection of its own; it serves to show that it can't use one that
  // belongs to the first.
  shop = await makeWholeCompanies([
    { id: "loja", name: "Loja" },
    { id: "outra", name: "Outra" },
  ]);
  ana = shop.as("loja.admin");
});
afterAll(() => shop.close());

/**
 * The spread comes after the default, so a caller may still pass its own authenticationType.
 */
const connect = async (integration: IntegrationJson) =>
  (
    await shop.call<{ integration: IntegrationJson }>(ana, "POST", "/integrations", {
      integration: { authenticationType: "AUTHENTICATION_TYPE_BEARER", ...integration },
    })
  ).integration;
/**
 * With an empty integrationId the choice of the connection is left to the gateway.
 */
const write = (who: Context, integrationId = "") =>
  shop.call<{ content: string }>(who, "POST", "/ai/text/generate", {
    integrationId,
    purpose: "Descrição",
    hints: [{ label: "Produto", value: "Café Serra" }],
  });

const connectionsOfAna = async () =>
  (await shop.call<{ integrationList: IntegrationJson[] }>(ana, "POST", "/integrations/list")).integrationList;

it("lets the chosen connection answer, else the company's own; without one it says so", async () => {
  // This has to come before the first connect, since the refusal depends on the company having no
  // connection at all.
  expect(await outcome(write(ana))).toContain("AI_NOT_CONFIGURED");
  const first = await connect({ service: "openai", clientId: playedKey(ana.store, "openai") });
  const second = await connect({ service: "mistral", clientId: playedKey(ana.store, "mistral") });
  expect((await write(ana)).content).toContain("Café Serra");
  // In this mode the first connection refuses and the second still answers, so a refusal reaches
  // the user who chose that connection instead of being hidden by a switch to the other.
  switchCounterpart(ana.store, "ia", { mode: "refusing", code: "CREDITO" });
  expect(await outcome(write(ana, first.id))).toContain("sem crédito");
  expect((await write(ana, second.id)).content).toContain("Café Serra");
  switchCounterpart(ana.store, "ia", { mode: "refusing", code: "SEM_SENTIDO" });
  expect(await outcome(write(ana, first.id))).toContain("não pôde ser lida");
  // The mode is kept in the shared store, so it is put back before anything else asks.
  switchCounterpart(ana.store, "ia", { mode: "ok" });
  expect(await outcome(write(shop.as("outra.admin"), first.id))).toContain("AI_UNAVAILABLE");
});

it("speaks with a real model, and takes its answer as input", async () => {
  const asked: { headers: unknown; body: { model: string; temperature?: number } }[] = [];
  // Each request is recorded before the server decides on its answer, so refused requests are in
  // the list too.
  const server = createServer((request, response) => {
    let body = "";
    request
      .on("data", (part) => (body += part))
      .on("end", () => {
        const question = JSON.parse(body) as { model: string; temperature?: number };
        asked.push({ headers: request.headers.authorization, body: question });
        // Plays a model that takes no temperature: a request with one gets status 400, and only a
        // request without it is answered.
        if (question.model === "exigente" && question.temperature !== undefined) {
          response.writeHead(400).end(JSON.stringify({ error: { message: "temperature is not supported" } }));
          return;
        }
        // The answer is wrapped in a code fence and has a further key, "ordem". The test expects
        // just the text to come out.
        response.end(
          JSON.stringify({ choices: [{ message: { content: '```json\n{"texto": "Do modelo", "ordem": 1}\n```' } }] }),
        );
      });
  }).listen(0, "127.0.0.1");
  // Port 0 lets the system pick a free port, which can be read only once the server is listening.
  await new Promise((done) => server.once("listening", done));
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`;
  const integration = {
    service: "zai",
    clientId: "chave-de-verdade",
    connectionFieldValues: { base_url: url, model: "grande" },
  };
  // Local services are reached only at the address set for the installation.
  vi.stubEnv("ORBIVA_LOCAL_AI", `${url}/outro`);
  // The address allowed here is longer than the one of the connection, so connecting ends in an
  // error and, as the next line shows, no request has reached the server.
  expect((await connect(integration)).status).toBe("INTEGRATION_STATUS_ERROR");
  expect(asked).toEqual([]);
  vi.stubEnv("ORBIVA_LOCAL_AI", url);
  const own = await connect(integration);
  expect(own.status).toBe("INTEGRATION_STATUS_CONNECTED");
  expect(await write(ana, own.id)).toEqual({ content: "Do modelo" });
  // Looks at the latest request, so it doesn't matter whether connecting has sent some of its own.
  expect(asked.at(-1)).toMatchObject({ headers: "Bearer chave-de-verdade", body: { model: "grande" } });
  // The register of the functions settles how they are answered, as far as the model takes it.
  const routes = shop.system.records(AiGatewaySchema, "");
  const route = routes.first({ match: { functionId: "texto.gerar" } });
  const settings = { temperature: 0.1, maxTokens: 200, status: "GATEWAY_STATUS_ACTIVE" as const };
  // The register may already hold a record for this function; a second one for the same functionId
  // would leave it open which of them counts.
  if (route) routes.update(route.id!, { ...route, ...settings });
  else routes.create({ functionId: "texto.gerar", displayName: "Texto", functionType: "text", ...settings });
  await write(ana, own.id);
  expect(asked.at(-1)!.body).toMatchObject({ temperature: 0.1, max_tokens: 200 });
  const fussy = await connect({ ...integration, connectionFieldValues: { base_url: url, model: "exigente" } });
  // The settings above ask for a temperature, which this model refuses. Getting the text back
  // proves that a request without it was sent, while max_tokens stayed.
  expect(await write(ana, fussy.id)).toEqual({ content: "Do modelo" });
  expect(asked.at(-1)!.body).toMatchObject({ model: "exigente", max_tokens: 200 });
  // The company is told who answers it, whatever the maker has settled for others.
  const { aiGatewayList } = await shop.call<{ aiGatewayList: AiGatewayJson[] }>(ana, "POST", "/ai/gateway/list");
  // The connection shown for the function must be one of the company's own, though the register
  // record written above names none.
  const shown = aiGatewayList.find(({ functionId }) => functionId === "texto.gerar")!;
  expect((await connectionsOfAna()).find(({ id }) => id === shown.integrationId)).toBeTruthy();
  server.close();
  // A stubbed variable would otherwise stay set for the tests that follow.
  vi.unstubAllEnvs();
});

// The text holds runs of 200,000 and 100,000 blanks. The array must match in length too, so the
// second line alone is expected back.
it("makes one blank of many before it looks for the parts of a line", () =>
  // With a slow pattern this would take days.
  expect(readLines(`1 a${" ".repeat(200_000)}b\n2 x café ${"\t ".repeat(50_000)}`)).toMatchObject([
    { quantidade: 2, nome: "café" },
  ]));

it("brings an answer into its shape", () => {
  const shape = { itens: [{ nome: "", valor: 0 }], certo: false };
  // Traces the rules of a shape: text is trimmed, "R$ 1.032,90" becomes 1032.9, the unknown key id
  // and the item 7, which is no object, are dropped, and "sim" doesn't count as true.
  expect(fitShape(shape, { itens: [{ nome: " Café ", valor: "R$ 1.032,90", id: "x" }, 7], certo: "sim" })).toEqual({
    itens: [{ nome: "Café", valor: 1032.9 }],
    certo: false,
  });
  // An answer that shares no key with the shape gives undefined, not an empty shape.
  expect(fitShape(shape, { outra: 1 })).toBeUndefined();
});

// The "5" of "5kg" stays in the name, semicolons put the name before the quantity, and a line
// without a price gets valor 0.
it.each([
  ["3 x café 32,90", { quantidade: 3, nome: "café", valor: 32.9 }],
  ["2 un Arroz 5kg R$ 1.028,00", { quantidade: 2, nome: "Arroz 5kg", valor: 1028 }],
  ["Feijão preto; 4; 8,50", { quantidade: 4, nome: "Feijão preto", valor: 8.5 }],
  ["10 parafusos", { quantidade: 10, nome: "parafusos", valor: 0 }],
])("reads the line %s", (text, line) => expect(readLines(text)).toEqual([line]));
