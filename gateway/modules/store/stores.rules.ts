/** The company's online stores, as the staff edits them. */
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { DomainSchema } from "#schema/domain/domain_pb.js";
import {
  CartService,
  EcommerceSchema,
  EcommerceService,
  type EcommerceJson,
  type NamedItemJson,
} from "#schema/ecommerce/ecommerce_pb.js";
import { FabricanteSchema } from "#schema/fabricante/fabricante_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { onlyNumber } from "../../../src/core/format/text.ts";
import { mayLink } from "../../../src/modules/store/shared/links.ts";
import { displayConfigOf } from "../../../src/modules/store/shared/model.ts";
import { nextSlug, normalizeSlug, slugFault } from "../../../src/modules/store/shared/slug.ts";
import { besideColleagues, wholeRecord } from "../../core/colleagues.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { changed } from "../../core/registers.ts";
import { restoresOneDefault } from "../../core/restoring.ts";
import { rule } from "../../core/rules.ts";
import { seal } from "../../core/vault.ts";
import { orderFromCart } from "../orders/shared/carts.ts";
import { orders } from "../orders/shared/orders.ts";
import { lookAtCart } from "./cart.ts";
import { storeOfOrder } from "./checkout.ts";
import { findStoreBySlug } from "./shared/stores.ts";

/**
 * Handles the requests with which staff check an address, create, change, delete, export and
 * import online stores, and turn a cart into an order. Creating, updating and importing share one
 * path within a transaction: settle checks and normalizes the record, the register stores it, and
 * follow then adjusts the domain and the default flag. That order matters, because follow writes
 * the store's id into the domain, and a new store has no id before it is stored. Export adds the
 * names and codes of the items in the store's filter, from which import finds the matching items
 * of another company.
 */
const stores = (context: Context) => context.records(EcommerceSchema);

/** Why a name is not available; empty if it is. */
function takenBecause(context: Context, slug: string, own = ""): string {
  // The form is checked first, so only a well-formed slug is looked up.
  const fault = slugFault(slug);
  if (fault) return fault;
  const other = findStoreBySlug(context.store, slug);
  // The search goes through the whole database, not just this company, so a found store is the own
  // one only if both id and company match. With an empty own, as on creation, whatever store is
  // found makes the slug taken.
  return other && (other.record.id !== own || other.context.orgId !== context.orgId)
    ? "Este endereço já é de outra loja"
    : "";
}

// Normalizes as settle does, so the answer is about the slug that would really be stored. The
// excluded id is that of the store being edited, whose present slug thus counts as available.
rule(EcommerceService.method.slugAvailable, ({ slug, exclude }, context) => {
  const reason = takenBecause(context, normalizeSlug(slug), exclude);
  return { available: !reason, reason };
});

/**
 * Gathers links from the store's banners, those inside its sections, the hero button and the
 * footer. Unset links stay in the list as undefined.
 */
const linksOf = ({ banners = [], heroConfig, footerConfig, sections = [] }: EcommerceJson) => [
  ...[...banners, ...sections.flatMap(({ config }) => config?.banners ?? [])].map(({ link }) => link),
  heroConfig?.buttonLink,
  ...(footerConfig?.links ?? []).map(({ link }) => link),
];
const isPicture = (address = "") => !address || /^(https?:\/\/|\/)/i.test(address);

/** Origins of sites that may embed the store, in the browser's form. They could mislead buyers, so they are checked. */
function siteOrigins(sites: readonly string[]): string[] {
  const origins = sites
    .map((site) => site.trim())
    .filter(Boolean)
    .map((site) => {
      // A site typed without a scheme is read as https. URL.parse gives null for unreadable text
      // instead of throwing, hence the optional accesses and the check for a missing address
      // below.
      const address = URL.parse(/^[a-z]+:\/\//i.test(site) ? site : `https://${site}`);
      const isOwn = address?.hostname === "localhost" || Boolean(address?.hostname.endsWith(".localhost"));
      // Plain http is accepted just for localhost and its subdomains. The pattern refuses hosts
      // with wildcards or other signs, such as "*.example.com".
      if (!address || !/^[a-z\d.-]+$/.test(address.hostname) || (address.protocol !== "https:" && !isOwn))
        throw invalid(`"${site}" não é o endereço de um site: comece com https://.`, "ecommerce.embedSites");
      return address.origin;
    });
  // Duplicates are removed only now, because two different pages of one site give the same origin.
  return [...new Set(origins)];
}

/** Prepares the record for storing; checks everything that visitors' browsers show or open. */
function settle(context: Context, record: EcommerceJson, stored?: EcommerceJson): EcommerceJson {
  const storeSlug = normalizeSlug(record.storeSlug);
  const name = record.storeInfo?.storeName?.trim();
  if (!name) throw invalid("Informe o nome da loja.", "ecommerce.storeInfo.storeName");
  // The stored id lets a store keep its own slug on update. On creation it is undefined, so the
  // slug must be free.
  const reason = takenBecause(context, storeSlug, stored?.id);
  if (reason) throw invalid(`${reason}.`, "ecommerce.storeSlug");
  const wrong = linksOf(record).find((link) => !mayLink(link));
  if (wrong)
    throw invalid(
      `O link "${wrong}" não pode ser usado: comece com https://, mailto:, tel: ou /.`,
      "ecommerce.banners",
    );
  const pictures = [
    record.storeInfo?.logoUrl,
    record.storeFavicon,
    record.heroConfig?.imageUrl,
    ...(record.banners ?? []).flatMap(({ imageUrl, mobileImageUrl }) => [imageUrl, mobileImageUrl]),
  ];
  if (!pictures.every(isPicture))
    throw invalid("O endereço de uma imagem deve começar com https://.", "ecommerce.banners");
  // Unset colors pass. A set one needs exactly six hexadecimal digits, so "#0F766E" passes and the
  // short form "#FFF" does not.
  const color = Object.entries(record.theme?.colors ?? {}).find(
    ([, value]) => value && !/^#[\da-f]{6}$/i.test(String(value)),
  );
  if (color) throw invalid(`A cor "${String(color[1])}" deve ser escrita como #0F766E.`, "ecommerce.theme");
  // Both font names are tested as one string. The refused characters are those that could end a
  // CSS declaration or open a tag.
  if (/[;{}<>\\]/.test(`${record.theme?.typography?.fontFamily ?? ""}${record.theme?.typography?.headingFont ?? ""}`))
    throw invalid("Escreva a fonte só com o seu nome.", "ecommerce.theme");
  for (const { name: zone, cepFrom, cepTo } of record.delivery?.zones ?? []) {
    // The ends of the range are compared as strings. That equals numeric order because both must
    // have 8 digits, and leading zeros count: "01000000" comes before "09999999".
    const [from, to] = [cepFrom, cepTo].map(onlyNumber);
    if (from.length !== 8 || to.length !== 8 || from > to)
      throw invalid(
        `A região "${zone || "sem nome"}" precisa de um CEP inicial e um final.`,
        "ecommerce.delivery.zones",
      );
  }
  const senha = record.delivery?.correios?.senha;
  // An unchanged password comes back in its sealed form, equal to the stored one. Sealing it again
  // would wrap it twice, so only a nonempty value that differs is sealed.
  const isNewSecret = senha && senha !== stored?.delivery?.correios?.senha;
  // The normalized values must follow the spread record in order to replace its own. If there is
  // no new password, the last spread adds nothing and the delivery settings stay as sent.
  return {
    ...record,
    storeSlug,
    domainId: String(record.domainId ?? "").trim(),
    catalogDisplayConfig: displayConfigOf(record.catalogDisplayConfig),
    storeInfo: { ...record.storeInfo, storeName: name },
    embedSites: siteOrigins(record.embedSites ?? []),
    ...(isNewSecret && {
      delivery: {
        ...record.delivery,
        correios: { ...record.delivery!.correios, senha: seal(context.store, "carrier", senha) },
      },
    }),
  };
}

/** Links the domain to the store, and makes sure that the company has one default store. */
function follow(context: Context, record: EcommerceJson, stored?: EcommerceJson): EcommerceJson {
  const domains = context.records(DomainSchema);
  // A domain that the store already had is not checked again.
  if (record.domainId && record.domainId !== stored?.domainId) {
    const domain = domains.find(record.domainId);
    // Also refuses an id for which no domain is found.
    if (domain?.usageType !== "DOMAIN_USAGE_TYPE_STORE")
      throw invalid("Escolha um domínio que sirva para loja virtual.", "ecommerce.domainId");
    // A domain that points to a store that no longer exists may be taken over; one in use by
    // another existing store may not.
    if (domain.targetRef && domain.targetRef !== record.id && stores(context).find(domain.targetRef))
      throw invalid(`O domínio ${domain.hostname} já é de outra loja.`, "ecommerce.domainId");
    domains.update(domain.id!, { ...domain, targetRef: record.id });
  }
  const left = stored?.domainId && stored.domainId !== record.domainId ? domains.find(stored.domainId) : undefined;
  // The former domain is released only if it still points to this store. Otherwise the link
  // belongs to something else and must stay.
  if (left?.targetRef === record.id) domains.update(left!.id!, { ...left, targetRef: "" });
  const others = stores(context)
    .list()
    .filter(({ id }) => id !== record.id);
  // A new default takes the flag from whichever stores had it.
  if (record.isDefault)
    for (const other of others) if (other.isDefault) stores(context).update(other.id!, { ...other, isDefault: false });
  // Without any default, this store becomes it, whatever was sent. So a company's first store is
  // its default, and removing the flag from the only default has no effect until another store
  // gets it.
  return record.isDefault || others.some(({ isDefault }) => isDefault)
    ? record
    : stores(context).update(record.id!, { ...record, isDefault: true });
}

restoresOneDefault(EcommerceSchema, "isDefault");

const created = (context: Context, record: EcommerceJson): EcommerceJson =>
  context.transaction(() => {
    // The id is left out so that the register gives a new one: an imported record still carries
    // the id of the store from which it was exported.
    const { id: _1, ...fresh } = settle(context, record);
    return follow(context, stores(context).create(fresh));
  });

rule(EcommerceService.method.create, ({ ecommerce = {} }, context) => ({
  ecommerce: created(context, changed(EcommerceSchema, {}, ecommerce)),
}));

rule(EcommerceService.method.update, ({ id, ecommerce = {}, updateMask }, context) =>
  context.transaction(() => {
    const stored = stores(context).get(id || ecommerce.id || "");
    const mask = updateMask ?? wholeRecord(EcommerceSchema);
    const sent = besideColleagues(context, EcommerceSchema, stored, ecommerce, mask);
    // settle also gets the stored record, by which it recognizes the store's own slug and an
    // unchanged password.
    const next = settle(context, changed(EcommerceSchema, stored, sent, updateMask), stored);
    // follow needs the former record as well, to release the domain that the store had before.
    return { ecommerce: follow(context, stores(context).update(stored.id!, next), stored) };
  }),
);

rule(EcommerceService.method.delete, (request, context, generic) =>
  context.transaction(() => {
    // Read before the deletion, since the domain link and the default flag are needed to clean up
    // after the store.
    const { id, domainId, isDefault } = stores(context).get(request.id!);
    const domain = domainId ? context.records(DomainSchema).find(domainId) : undefined;
    if (domain?.targetRef === id) context.records(DomainSchema).update(domain!.id!, { ...domain, targetRef: "" });
    const answer = generic(request);
    // Listed after the deletion, so the deleted store cannot be chosen. The first remaining store
    // inherits the flag; if none remains, nothing happens.
    const [next] = isDefault ? stores(context).list() : [];
    if (next) stores(context).update(next.id!, { ...next, isDefault: true });
    return answer;
  }),
);

// --- Import and export

/** Registers to which a store's filter refers. Codes of products are valid in other companies, numbers of other registers are not. */
const chosenFrom = {
  categoryIds: { schema: CategoriaSchema, one: "categoria", many: "categorias" },
  brandIds: { schema: FabricanteSchema, one: "marca", many: "marcas" },
  productIds: { schema: ProdutoSchema, code: "codigoProduto", one: "produto", many: "produtos" },
  serviceIds: { schema: ServicoSchema, code: "codigo", one: "serviço", many: "serviços" },
} as const;
const members = Object.keys(chosenFrom) as (keyof typeof chosenFrom)[];

type Named = { id?: string; nome?: string; codigoProduto?: string; codigo?: string };
/**
 * The cast lets one type serve all four registers. The fields that differ between them are read
 * through codeIn.
 */
const registerOf = (context: Context, member: keyof typeof chosenFrom) =>
  context.records(chosenFrom[member].schema as typeof ProdutoSchema);
/**
 * Categories and brands have no code and give an empty string; import finds them by name instead.
 */
const codeIn = (member: keyof typeof chosenFrom, record: Named): string => {
  const from = chosenFrom[member];
  return "code" in from ? (record[from.code] ?? "") : "";
};

rule(EcommerceService.method.export, ({ id = "" }, context) => {
  const { fields: _1, createdAt: _2, updatedAt: _3, ...ecommerce } = stores(context).get(id);
  // Describes each id in the filter by code and name, because ids mean nothing in another company.
  // Ids whose record is gone are skipped here, but stay in the filter itself.
  const namedItems = members.flatMap((member) =>
    (ecommerce.catalogFilter?.[member] ?? []).flatMap((itemId): NamedItemJson | [] => {
      const found = registerOf(context, member).find(itemId);
      return found ? { id: itemId, code: codeIn(member, found), name: found.nome } : [];
    }),
  );
  return { ecommerce: { ...ecommerce, namedItems } };
});

/**
 * The most missing items listed by name for each register; the others are only counted.
 */
const MOST_NAMED = 10;

/** Keeps references that exist in this company; the others are removed and listed. */
function withOwnIds(
  context: Context,
  { namedItems = [], ...record }: EcommerceJson,
): { record: EcommerceJson; dropped: string[] } {
  const dropped: string[] = [];
  const catalogFilter = { ...record.catalogFilter };
  for (const member of members) {
    const { one, many, ...from } = chosenFrom[member];
    const register = registerOf(context, member);
    const missing: string[] = [];
    const own = (catalogFilter[member] ?? []).flatMap((id) => {
      if (register.find(id)) return id;
      const { code, name } = namedItems.find((item) => item.id === id) ?? {};
      // Products and services are looked up by code, categories and brands by name. Two results
      // suffice to see that a match is ambiguous, and then the reference is dropped rather than
      // guessed.
      const [same, ...others] = [
        ...("code" in from && code ? register.list({ match: { [from.code]: code }, limit: 2 }) : []),
        ...(!("code" in from) && name ? register.list({ match: { nome: name }, limit: 2 }) : []),
      ];
      if (same && !others.length) return same.id!;
      // An item that the file does not describe is kept as an empty name, so that it is still
      // counted.
      missing.push(name ?? "");
      return [];
    });
    // Two ids of the file can lead to the same record here, so duplicates are removed.
    catalogFilter[member] = [...new Set(own)];
    const names = missing.filter(Boolean).slice(0, MOST_NAMED);
    // With 13 missing items of which 12 have names, 10 are listed and the remaining 3 are counted
    // after "mais". If none has a name, the count stands alone.
    const rest = missing.length - names.length;
    dropped.push(...names, ...(rest ? [`${names.length ? "mais " : ""}${countText(rest, one, many)}`] : []));
  }
  // The file's domain is not taken over. A replaced store gets its own back in the import rule.
  return { record: { ...record, catalogFilter, domainId: "" }, dropped };
}

rule(EcommerceService.method.import, ({ ecommerce, mode, targetSlug, targetId = "" }, context) => {
  if (!ecommerce) throw invalid("Arquivo inválido: payload da loja ausente", "ecommerce");
  const { record, dropped } = withOwnIds(context, changed(EcommerceSchema, {}, ecommerce));
  if (mode === "IMPORT_MODE_REPLACE") {
    // Replacing alters an existing store, so this branch demands the permission to change stores.
    context.demand("vendas.loja.altera");
    return context.transaction(() => {
      const stored = stores(context).get(targetId);
      const { id, storeSlug, domainId, isDefault, enabled } = stored;
      // Address, domain, default flag and whether the store is enabled stay as they were; the rest
      // comes from the file.
      const next = settle(context, { ...record, id, storeSlug, domainId, isDefault, enabled }, stored);
      return { ecommerce: follow(context, stores(context).update(id!, next), stored), dropped };
    });
  }
  // Takes the first that is not empty: the typed address, the file's, or "loja". The loop below
  // also ends at a malformed slug, which settle then refuses with its reason.
  let storeSlug = normalizeSlug(targetSlug) || normalizeSlug(record.storeSlug) || "loja";
  // A typed address that is taken is refused; that of the file is changed.
  while (!targetSlug && takenBecause(context, storeSlug) && !slugFault(storeSlug)) storeSlug = nextSlug(storeSlug);
  // An imported store does not take the default flag from another; follow still gives it the flag
  // if the company has no default.
  return { ecommerce: created(context, { ...record, storeSlug, isDefault: false }), dropped };
});

// --- Carts

rule(CartService.method.convertToOrder, ({ cartId = "" }, context) => {
  context.demand("vendas.carrinho.altera");
  const cart = orders(context).get(cartId);
  // A cart that was already converted must not become a second order.
  if (cart.convertidoParaId || cart.situacao !== "PENDENTE")
    throw new Refusal(409, "CARRINHO_ENCERRADO", `O carrinho Nº ${cart.numero} não está pendente.`, [], {
      error: `O carrinho Nº ${cart.numero} não está pendente.`,
    });
  // The prices are looked at before the conversion, and orderFromCart gets the id rather than the
  // cart read above. A cart without a store skips that look.
  return context.transaction(() => {
    const store = storeOfOrder(context, cart);
    // What it cost on the day on which the buyer left it was promised to nobody, unless he holds a code for it.
    if (store) lookAtCart(context, store, cart);
    return { order: orderFromCart(context, cartId) };
  });
});
