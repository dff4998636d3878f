/** The providers of the hub, each with the company's own connections to it. */
import type { AvailableIntegrationJson, IntegrationJson } from "#schema/integrations/integrations_pb.js";
import { settings } from "@/core/settings";
import { isEmpty } from "@/core/services/records";
import { connectionAlias } from "../shared/accountNames";
import { providerCatalog, providerOf, serviceKey } from "../shared/catalog";
import { categoryNames, categoryNumber, isConnectedStatus, type CategoryName } from "../shared/integrationEnums";
import { authenticationNumber, oauth2Number, type ProviderEntry } from "../shared/providerEntry";

/**
 * One card of the hub. The inherited integration is the primary one among allIntegrations, and
 * totalConnections is the length of that list.
 */
export interface HubEntry extends ProviderEntry {
  /**
   * Starts with "catalog-" for a provider of the merged catalogue and with "custom-" plus the
   * connection's id for a leftover connection, so the two kinds cannot collide.
   */
  key: string;
  allIntegrations: IntegrationJson[];
  totalConnections: number;
}

const regions = [
  ["America", "/api/"],
  ["America 3", "/api-america-3/"],
  ["America West", "/api-america-west/"],
  ["America Miami", "/api-america-miami/"],
  ["Europe", "/api-europe/"],
  ["Asia", "/api-asia/"],
] as const;

/**
 * Built on each call, so the addresses follow the value that settings holds at that moment.
 */
const regionalEndpoints = () =>
  regions.map(([label, path]) => ({
    label: `${label} (${settings.rentalApiUrl}${path})`,
    value: `${settings.rentalApiUrl}${path}`,
  }));

/** What is known better here than in the catalogue, by provider. */
const overrides = (): Record<string, Partial<ProviderEntry>> => ({
  hqrental: {
    connectionFields: [
      {
        key: "api_url",
        label: "Região",
        type: "INTEGRATION_CONNECTION_FIELD_TYPE_COMBOBOX",
        required: true,
        options: regionalEndpoints(),
        binding: { target: "endpoint.authUrl", mirrors: [] },
      },
    ],
    credentialInstructions:
      "Peça ao suporte do HQ Rental o identificador e o segredo da API, e em qual região a sua conta está.",
  },
});

/** A number for each provider, in the order of the catalogue's names. */
const providerKey = (value: unknown): string => (value && value !== "PROVIDER_UNSPECIFIED" ? String(value) : "");

/**
 * Gives a new object even where no override exists, so that callers can change the entry without
 * touching the shared catalogue.
 */
function applyOverride(
  entry: ProviderEntry,
  own: Partial<ProviderEntry> | undefined = overrides()[serviceKey(entry.service)],
): ProviderEntry {
  if (!own) return { ...entry };
  // A combobox without options offers nothing to choose. If the entry has no field beyond such
  // ones, its list is dropped here and the override's fields step in.
  const fields = entry.connectionFields?.some(
    ({ options, type }) => type !== "INTEGRATION_CONNECTION_FIELD_TYPE_COMBOBOX" || options?.length,
  )
    ? entry.connectionFields
    : undefined;
  // The override wins in general, but instructions and usable fields that the entry already has go
  // before it. Fields and options are copied one by one, so the results do not share those
  // objects.
  return {
    ...entry,
    ...own,
    credentialInstructions: entry.credentialInstructions || own.credentialInstructions,
    connectionFields: (fields ?? own.connectionFields ?? entry.connectionFields)?.map((field) => ({ ...field })),
    authOptions: own.authOptions?.map((option) => ({ ...option })) ?? entry.authOptions,
  };
}

/** What a server leaves empty changes nothing. */
const filled = <T extends object>(item: T): Partial<T> =>
  Object.fromEntries(Object.entries(item).filter(([, value]) => !isEmpty(value))) as Partial<T>;

/**
 * Lays what the server sends over the built-in catalogue. Built-in entries keep their places, and
 * providers unknown to it are added at the end.
 */
function mergeCatalog(served: AvailableIntegrationJson[], builtIn: ProviderEntry[] = providerCatalog): ProviderEntry[] {
  const entries = builtIn.map((entry) => applyOverride(entry));
  const byProvider = new Map(entries.map(({ provider }, index) => [providerKey(provider), index]));
  const byService = new Map(entries.map(({ service }, index) => [serviceKey(service), index]));
  for (const sent of served) {
    const item: ProviderEntry = {
      ...sent,
      provider: sent.provider ?? sent.providerInfo?.provider,
      category: sent.category ?? categoryNumber(sent.providerInfo?.category),
    };
    // An item without a provider would give the key "", which may also stand for built-in entries
    // without one; "-" keeps it from landing there, and the service name decides instead.
    const place = byProvider.get(providerKey(item.provider) || "-") ?? byService.get(serviceKey(item.service));
    if (place === undefined) {
      entries.push(applyOverride(item));
      continue;
    }
    const before = entries[place];
    // Empty values from the server are filtered out first, so they cannot erase built-in texts or
    // fields. The sign-in options stay the built-in ones, and an authentication type that comes
    // out as 0 falls back to the earlier one.
    entries[place] = applyOverride({
      ...before,
      ...filled(item),
      authOptions: before.authOptions,
      authenticationType: authenticationNumber(item.authenticationType) || before.authenticationType,
      oauth2Type: oauth2Number(item.oauth2Type) || before.oauth2Type,
    });
  }
  return entries;
}

/**
 * Order matters, as the first pattern that matches wins: "imagem" stands under both STOCK_IMAGES
 * and DESIGN and gives STOCK_IMAGES. Write new words in lower case, since the text is lowered
 * before the test.
 */
const keywords: [CategoryName, RegExp][] = [
  ["CLOUD_STORAGE", /google\s*drive|onedrive|dropbox|drive|documentos|arquivos|storage/],
  ["CLOUD", /cloud|dns|cdn|worker|tunnel/],
  [
    "STOCK_IMAGES",
    /pexels|shutterstock|unsplash|getty|stock image|banco de imagen|mídia|midia|imagem|imagens|vídeo|video|media processing|edição de vídeo|tratamento de imagem/,
  ],
  ["DESIGN", /canva|design|imagem|imagens|social post/],
  [
    "SOCIAL",
    /instagram|facebook|linkedin|tiktok|youtube|pinterest|threads|twitter|x |meta ads|google ads|social|posts sociais|marketing/,
  ],
  ["CRM", /crm|lead|leads|pipeline|vendas/],
  ["COMMUNICATION", /whatsapp|email|e-mail|mail|sms|chat|slack|mensagen/],
  ["MARKETPLACE", /marketplace|amazon|mercado livre|shopee|magalu|americanas|casas bahia/],
  ["ANTIFRAUD", /fraud|antifraude|risk/],
  ["PAYMENT", /pix|boleto|pagamento|payment|checkout|cartão|cartao|gateway/],
];

/** A provider's own category, else the one that its texts speak of. */
export function inferCategory(entry: ProviderEntry): number {
  // Category number 0 means none, hence || and not ??: an unspecified own category moves on to
  // providerInfo and then to the texts.
  const own = categoryNumber(entry.category) || categoryNumber(entry.providerInfo?.category);
  if (own) return own;
  const text = [entry.service, entry.name, entry.description, entry.longDescription, ...(entry.modules ?? [])]
    .filter(Boolean)
    .join(" ")
    .toLowerCase();
  // The position in categoryNames is the schema's category number. Texts that match nothing give
  // CLOUD.
  return categoryNames.indexOf(keywords.find(([, words]) => words.test(text))?.[0] ?? "CLOUD");
}

/** The usual connection comes first, then one that works. Whether it is switched on does not count: the switch would jump to another one. */
const rankOf = ({ isDefault, status }: IntegrationJson): number =>
  (isDefault ? 2 : 0) + (isConnectedStatus(status) ? 1 : 0);
/**
 * A missing or unreadable date parses to NaN, which would upset the sorting; 0 makes it the oldest
 * instead.
 */
const timeOf = ({ basicFields }: IntegrationJson): number => Date.parse(basicFields?.updatedAt ?? "") || 0;

/**
 * A default connection that is down ranks 2 and still goes before a working one that is not
 * default, with 1. Equal ranks fall to the latest update, then to the greater id, so the choice
 * does not depend on the order of the input. An empty list gives undefined.
 */
export const primaryOf = (connections: IntegrationJson[]): IntegrationJson | undefined =>
  connections.toSorted(
    (one, other) =>
      rankOf(other) - rankOf(one) || timeOf(other) - timeOf(one) || ((one.id ?? "") < (other.id ?? "") ? 1 : -1),
  )[0];

const group = (connections: IntegrationJson[], keyOf: (one: IntegrationJson) => string) => {
  const found = Map.groupBy(connections, keyOf);
  // Connections without a key would otherwise form a group of their own, and entries that lack the
  // same key would take them all.
  found.delete("");
  return found;
};

export function buildEntries(connections: IntegrationJson[], served: AvailableIntegrationJson[]): HubEntry[] {
  const byProvider = group(connections, ({ providerInfo }) => providerKey(providerInfo?.provider));
  const byService = group(connections, ({ service }) => serviceKey(service));
  const claimed = new Set<string>();
  const entries = mergeCatalog(served).map((entry): HubEntry => {
    // Looks by provider and by service, since a connection may carry just one of them. Those
    // without an id are left out, because the id is what tells them apart below.
    const both = [
      ...(byProvider.get(providerKey(entry.provider)) ?? []),
      ...(byService.get(serviceKey(entry.service)) ?? []),
    ].filter(({ id }) => id);
    // A connection found both ways appears twice in the list; keying by id leaves it once.
    const own = [...new Map(both.map((one) => [one.id!, one])).values()];
    for (const { id } of own) claimed.add(id!);
    const primary = primaryOf(own);
    return {
      ...entry,
      key: `catalog-${providerKey(entry.provider) || serviceKey(entry.service)}`,
      status: primary?.status ?? 0,
      integration: primary,
      allIntegrations: own,
      totalConnections: own.length,
      connectionAlias: primary ? connectionAlias(primary) : "",
      ...(own.length > 1 && { connectionsLabel: `${own.length} contas` }),
    };
  });
  // Whatever no catalogue entry has claimed gets a card of its own, so a connection of an unknown
  // provider stays reachable. This has to run after the mapping above has filled claimed.
  for (const one of connections) {
    if (!one.id || claimed.has(one.id)) continue;
    entries.push({
      key: `custom-${one.id}`,
      provider: one.providerInfo?.provider ?? providerOf(""),
      service: one.service || one.id,
      name: one.name || one.service || "Integração personalizada",
      description: one.description || "Integração cadastrada manualmente.",
      category: inferCategory({ ...one, category: undefined, provider: undefined }),
      authenticationType: one.authenticationType,
      oauth2Type: one.oauth2Type,
      status: one.status,
      integration: one,
      allIntegrations: [one],
      totalConnections: 1,
      connectionAlias: connectionAlias(one),
    });
  }
  const isFirst = ({ totalConnections }: HubEntry) => Number(totalConnections > 0);
  // Cards with connections come first, those with more of them ahead, and equal counts go by name
  // in Portuguese order. With two Facebook accounts and one custom connection, Facebook leads, the
  // custom card follows and the unused providers come after.
  return entries.sort(
    (one, other) =>
      isFirst(other) - isFirst(one) ||
      other.totalConnections - one.totalConnections ||
      (one.name ?? "").localeCompare(other.name ?? "", "pt-BR"),
  );
}

/**
 * Finds the text anywhere in a part and in any letter case. The aliases of all connections count,
 * so an account that is not the primary one also brings up its provider. A blank search gives back
 * the same array, not a copy.
 */
export function searchEntries(entries: HubEntry[], search: string): HubEntry[] {
  const text = search.trim().toLowerCase();
  if (!text) return entries;
  return entries.filter(
    ({ name, connectionAlias: alias, service, description, longDescription, modules = [], allIntegrations }) =>
      [name, alias, service, description, longDescription, ...modules, ...allIntegrations.map(connectionAlias)].some(
        (part) => part?.toLowerCase().includes(text),
      ),
  );
}
