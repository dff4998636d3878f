/*
 * Checks the enum and logo tables, the form's record building, account names and the hub's cards
 * on plain objects, without a server. The first test holds the hand-written tables against the
 * generated schema, so a category number or a catalogue provider that drifts from it fails here.
 * The others pass small connections through the functions and pin the results at the edges: empty
 * statuses, ties, unknown services and fields that the form does not show.
 */
import { expect, it } from "vitest";
import {
  IntegrationSchema,
  ProviderCategorySchema,
  ProviderSchema,
  type IntegrationJson,
} from "#schema/integrations/integrations_pb.js";
import { accountOf } from "./connect/accounts";
import { applyFacebookPage, applyX } from "./connect/appliers";
import { authOptionsOf, buildRecord, connectionFieldsOf, loadValues, startingOption } from "./connect/connectForm";
import { buildEntries, inferCategory, primaryOf, searchEntries } from "./hub/hubEntries";
import { catalogEntry, providerCatalog } from "./shared/catalog";
import { categoryNames, categoryNumber, isActiveStatus, isTestEnvironment } from "./shared/integrationEnums";
import { defaultIntegrationLogo, resolveIntegrationLogo } from "./shared/integrationLogos";
import type { ProviderEntry } from "./shared/providerEntry";

it("speaks of providers and categories as the schema does", () => {
  for (const { number, name } of ProviderCategorySchema.values)
    expect(categoryNames[number], name).toBe(name.replace("PROVIDER_CATEGORY_", ""));
  const known = new Set(ProviderSchema.values.map(({ name }) => name));
  for (const { provider, service } of providerCatalog) expect(known.has(provider!), service).toBe(true);
  expect(IntegrationSchema.field.isDefault.number).toBe(27);
  // Names are trimmed and matched in any letter case, numbers pass through, and a numeric string
  // such as "5" counts as no category.
  expect([" provider_category_payment ", "5", 3].map(categoryNumber)).toEqual([1, 0, 3]);
  // An unset status has to count as active, since activationOf relies on it for new connections;
  // here 2 alone is inactive.
  expect([undefined, null, 0, "0", 1, "INTEGRATION_ACTIVATION_STATUS_ACTIVE", 2].map(isActiveStatus)).toEqual([
    true,
    true,
    true,
    true,
    true,
    true,
    false,
  ]);
  expect([2, "Environment_Test", 1].map(isTestEnvironment)).toEqual([true, true, false]);
});

it("finds logos by service, file and alias", () => {
  const image = resolveIntegrationLogo({ service: "mercadopago" });
  expect(resolveIntegrationLogo({ service: "MercadoPago" })).toBe(image);
  expect(resolveIntegrationLogo({ logoFile: "mercadopago.png" })).toBe(image);
  expect(resolveIntegrationLogo({ service: "velquor" })).toBe(resolveIntegrationLogo({ service: "whatsapp" }));
  expect(resolveIntegrationLogo({ service: "unknown" })).toBe(defaultIntegrationLogo);
  // An empty fallback lets a caller learn that there is no logo, instead of getting the default
  // image.
  expect(resolveIntegrationLogo({ service: "unknown" }, "")).toBeUndefined();
});

/**
 * Spreading the extras last lets a test replace any of these defaults.
 */
const page = (id: string, more: IntegrationJson = {}): IntegrationJson => ({
  id,
  service: "facebook",
  name: id,
  providerInfo: { provider: "PROVIDER_FACEBOOK" },
  ...more,
});

// Connections "a" and "b" match Facebook by provider and again by service, yet must count as 2 and
// not 4. "b" leads because it is the default, and "c", with neither provider nor service, gets its
// own card.
it("puts each connection under its provider once, and strangers behind cards of their own", () => {
  const entries = buildEntries(
    [page("a", { connectionFieldValues: { page_name: "Padaria" } }), page("b", { isDefault: true }), { id: "c" }],
    [],
  );
  const [facebook] = entries;
  expect(facebook).toMatchObject({
    service: "facebook",
    totalConnections: 2,
    connectionsLabel: "2 contas",
    integration: { id: "b" },
  });
  // The word stands in "a" while "b" is the primary connection, so this hit needs the search to
  // cover the aliases of all connections, and to trim the typed text.
  expect(searchEntries(entries, " padaria").map(({ service }) => service)).toEqual(["facebook"]);
  expect(entries.find(({ key }) => key === "custom-c")).toMatchObject({
    name: "Integração personalizada",
    service: "c",
    description: "Integração cadastrada manualmente.",
  });
  // The empty list from the server must not wipe out the two fields of the built-in entry.
  expect(
    buildEntries([], [{ service: "openai", description: "", connectionFields: [] }]).find(
      ({ service }) => service === "openai",
    )?.connectionFields,
  ).toHaveLength(2);
  // The patterns match inside words: "pixels" contains "pix", which leads to PAYMENT, number 1.
  expect(inferCategory({ description: "Mede pixels" })).toBe(1);
  // Neither is default, connected or dated, so the greater id decides.
  expect(primaryOf([page("1"), page("2")])?.id).toBe("2");
});

it("keeps what the form does not show, and starts a further account from the catalogue alone", () => {
  const provider: ProviderEntry = { ...catalogEntry("googleanalytics"), authOptions: undefined };
  const fields = connectionFieldsOf(provider);
  const base: IntegrationJson = {
    id: "x",
    service: "googleanalytics",
    name: "Loja",
    connectionFieldValues: { measurement_id: "G-1", property_id: "7" },
  };
  const values = loadValues(provider, fields, base);
  // The form has no field for property_id; its value survives because it is carried over from
  // base.
  expect(buildRecord({ provider, fields, values, base }).connectionFieldValues).toEqual({
    measurement_id: "G-1",
    property_id: "7",
  });
  // The provider still carries the stored connection here, but without base neither its id nor its
  // values may leak into the new record.
  const fresh = buildRecord({
    provider: { ...provider, integration: base },
    fields,
    values: loadValues(provider, fields),
  });
  expect([fresh.id, fresh.connectionFieldValues]).toEqual([undefined, { measurement_id: "" }]);

  const card = authOptionsOf(catalogEntry("mercadopago")!);
  expect(
    startingOption(card, {
      id: "y",
      authenticationType: "AUTHENTICATION_TYPE_BEARER",
      environment: "ENVIRONMENT_TEST",
    }),
  ).toBe("token-sandbox");
  expect(startingOption(card)).toBe("token");
});

it("names accounts as their providers do", () => {
  const record: IntegrationJson = { id: "1", service: "facebook" };
  applyFacebookPage(record, { id: "9", name: "Padaria" }, "chave");
  expect(record).toMatchObject({
    name: "Padaria",
    clientId: "9",
    connectionFieldValues: { page_access_token: "chave", pageId: "9" },
  });
  applyX(record, { id: "3", username: "padaria" });
  expect(record.name).toBe("@padaria");
  // The digits 98888 occur in the runtime phone and not in the stored jid, which shows that the
  // phone takes precedence.
  expect(
    accountOf(
      { id: "1", service: "velquor", name: "Balcão", connectionFieldValues: { whatsapp_jid: "5531998765500@s" } },
      { phone: "31988887777" },
    )?.connectionDetail,
  ).toContain("98888");
  expect(
    accountOf({ id: "1", service: "whatsapp", connectionFieldValues: { business_account_id: "77" } }),
  ).toMatchObject({ connectionDetail: "WABA ID: 77", subtitle: "WABA ID: 77" });
  expect(accountOf({})).toBeUndefined();
});
