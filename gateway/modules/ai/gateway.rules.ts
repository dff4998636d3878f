/**
 * The register that says which AI connection serves each function, for the whole installation. Companies read it; only the
 * maker writes it.
 */
import {
  AIGatewayCatalogService,
  AIGatewayService,
  AiGatewaySchema,
  type AiGatewayJson,
  type DefaultFunctionResultJson,
} from "#schema/ai/gateway/gateway_pb.js";
import { canModel, catalogEntry } from "../../../src/modules/integrations/shared/catalog.ts";
import { isOperational } from "../../../src/modules/integrations/shared/integrationEnums.ts";
import { Context } from "../../core/context.ts";
import { MAKER } from "../../core/access/companyState.ts";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { atStart } from "../../core/starting.ts";
import { fieldOf } from "../integrations/shared/chatCompletions.ts";
import { aiConnections, aiFunctions, answerersFor, converse } from "./shared/askAi.ts";

const { method } = AIGatewayService;
const routes = (context: Context) => context.records(AiGatewaySchema, "");
/** The maker's AI connections, which serve all companies. */
const common = (context: Context) => aiConnections(new Context(context.store, { ...context.caller, orgId: MAKER }));

/** Most tokens of an answer: reading a document takes more, since all of its lines are written down. */
const mostTokens = (type: string): number => (type === "text" ? 4096 : 16_384);

/** Makes an entry for each AI function at the first start; the maker chooses its connection later. */
atStart((store) => {
  const all = new Context(store).records(AiGatewaySchema, "");
  // A single entry is enough to skip this. Functions that join the list after the first start get
  // their entry through syncDefaults.
  if (all.exists()) return;
  // A function without a type counts as text and so gets the limit of 4096 tokens.
  for (const { id, title, type = "text" } of aiFunctions.values()) {
    all.create({
      functionId: id,
      displayName: title,
      functionType: type,
      temperature: 0.7,
      maxTokens: mostTokens(type),
      status: "GATEWAY_STATUS_ACTIVE",
    });
  }
});

// Adds missing entries and gives a connection to those that have lost theirs. Entries whose
// connection still exists keep what the maker chose, so this can be run again at any time.
rule(method.syncDefaults, (_request, context) =>
  context.transaction(() => {
    const known = new Map(
      routes(context)
        .list()
        .map((route) => [route.functionId!, route]),
    );
    const connections = common(context);
    // The first of the maker's connections becomes the default. If there is none, usual is
    // undefined and new entries are made without a connection.
    const [usual] = connections;
    const results: DefaultFunctionResultJson[] = [];
    // The assistant is appended by hand; its undefined type turns into text in the loop, as for a
    // function that names none.
    const wanted = [
      ...aiFunctions.values(),
      { id: "assistente.conversa", title: "Assistente", type: undefined, instruction: "" },
    ];
    for (const { id, title, type = "text", instruction } of wanted) {
      const route = known.get(id);
      // An entry that never had a connection counts as lost too, since no connection has its id.
      // That is how the entries from the first start get theirs.
      const isLost = !connections.some((one) => one.id === route?.integrationId);
      // An existing entry is passed over if its connection is still there, or if there is no other
      // to offer. A missing entry goes on in either case.
      if (route && !(isLost && usual)) continue;
      const to = {
        integrationId: usual?.id ?? "",
        integrationName: usual?.name ?? "",
        primaryModel: usual ? fieldOf(usual, "model") : "",
      };
      // Only the connection and its model change; temperature, token limit and status stay as the
      // maker set them.
      if (route) routes(context).update(route.id!, { ...route, ...to });
      else
        routes(context).create({
          functionId: id,
          displayName: title,
          functionType: type,
          ...to,
          temperature: 0.7,
          maxTokens: mostTokens(type),
          status: "GATEWAY_STATUS_ACTIVE",
          description: instruction.slice(0, 200),
        });
      // Reports only the functions touched in this run, so an empty list means that there was
      // nothing to do.
      results.push({
        functionId: id,
        displayName: title,
        action: route ? "reapontada" : usual ? "criada" : "criada_sem_integracao",
        integrationName: usual?.name ?? "",
      });
    }
    return { results };
  }),
);

/** Shows companies the connection that serves them now, and the maker his settings for all. */
function seenBy(context: Context): (route: AiGatewayJson) => AiGatewayJson {
  // The maker, or a caller without a company, gets the entries as stored, because these are the
  // settings he edits.
  if (!context.orgId || context.orgId === MAKER) return (route) => route;
  // Read once, outside the returned function, so a long list does not read the connections again
  // for each entry.
  const [own, all] = [aiConnections(context), common(context)];
  return (route) => {
    const isOn = route.status === "GATEWAY_STATUS_ACTIVE";
    // An entry that is switched off is left out of the choice, but the company still gets its row.
    const [first, second] = answerersFor(context, isOn ? route : undefined, own, all);
    // The two connections found replace the stored ones in a copy, and a missing one leaves its
    // fields empty. A company thus sees what answers it, not what the register says.
    return {
      ...route,
      integrationId: first?.integration.id ?? "",
      integrationName: first?.integration.name ?? "",
      primaryModel: first?.model ?? "",
      fallbackIntegrationId: second?.integration.id ?? "",
      fallbackIntegrationName: second?.integration.name ?? "",
      fallbackModel: second?.model ?? "",
    };
  };
}
rule(method.list, (request, context, generic) => {
  const answer = generic(request);
  // Only the answer is changed here; the stored entries stay as they are.
  return { ...answer, aiGatewayList: answer.aiGatewayList?.map(seenBy(context)) };
});
rule(method.get, (request, context, generic) => {
  const { aiGateway } = generic(request);
  return { aiGateway: aiGateway && seenBy(context)(aiGateway) };
});

/** The connections that the company can use: its own and the maker's. */
const reachable = (context: Context) =>
  context.orgId === MAKER ? common(context) : [...aiConnections(context), ...common(context)];

// The priority is the place in the list, and own connections come first: with two of its own and
// one of the maker's, a company sees 0 and 1 for its own and 2 for the maker's. The maker's list
// holds his connections once, as his own and the common ones are the same.
rule(AIGatewayCatalogService.method.listIntegrations, (_request, context) => ({
  items: reachable(context).map((one, index) => ({
    id: one.id,
    name: one.name,
    service: one.service,
    provider: one.providerInfo?.provider,
    status: one.status,
    activationStatus: one.activationStatus,
    environment: one.environment,
    isOperational: isOperational(one),
    selectionPriority: index,
  })),
}));

rule(AIGatewayCatalogService.method.listModels, ({ integrationId = "", functionType }, context) => {
  // Looks only among the connections within the company's reach, so the id of another company's
  // connection gives an empty list.
  const connection = reachable(context).find(({ id }) => id === integrationId);
  if (!connection) return { models: [] };
  const offered = catalogEntry(connection.service)?.connectionFields?.find(({ key }) => key === "model")?.options ?? [];
  // The model set in the connection comes first, even if the catalogue does not know it, and is
  // not repeated if it does. Empty names and models unfit for the function are dropped.
  return {
    models: [...new Set([fieldOf(connection, "model"), ...offered.map(({ value = "" }) => value)])].filter(
      (model) => model && canModel(model, functionType || undefined),
    ),
  };
});

rule(
  AIGatewayCatalogService.method.test,
  async ({ functionId = "", integrationId = "", model = "", prompt = "" }, context) => {
    if (!prompt.trim()) throw invalid("Escreva o que a IA deve responder.", "prompt");
    // Taken before the connections are looked up, so the latency covers that work as well as the
    // answer.
    const start = Date.now();
    const isCommon = common(context).some(({ id }) => id === integrationId);
    // A company tests its own connections; the common ones are the maker's to try.
    const place =
      isCommon && context.orgId === MAKER ? new Context(context.store, { ...context.caller, orgId: MAKER }) : context;
    // If a company names one of the common connections, its id is not passed on; the maker's own
    // context is used only when the maker himself tries one.
    const answer = await converse(place, {
      id: functionId,
      integrationId: isCommon && context.orgId !== MAKER ? "" : integrationId,
      model,
      messages: [{ role: "user", content: prompt }],
      play: () => `Recebi: "${prompt.trim().slice(0, 400)}". O modelo de demonstração está respondendo.`,
    });
    return {
      content: answer.text,
      model: answer.model,
      inputTokens: answer.inputTokens,
      outputTokens: answer.outputTokens,
      latencyMs: Date.now() - start,
    };
  },
);
