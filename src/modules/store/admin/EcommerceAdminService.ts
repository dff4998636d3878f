/*
 * Lists, prepares, copies, exports and imports stores for the administration, by way of remote
 * calls. A listing turns the grid's parameters into one filter, asks for the stores, and then adds
 * the hostnames of their domains through a second call. Records go through sanitizedStore as deep
 * copies, so the record being edited is not touched. Copying asks the slug check for a free
 * address before it creates anything. The two operations that add a store take a OnceKey, which a
 * caller may hold and pass again.
 */
import { DomainService } from "#schema/domain/domain_calls.js";
import type { DomainJson, ListResponseJson } from "#schema/domain/domain_pb.js";
import { EcommerceService as calls } from "#schema/ecommerce/ecommerce_calls.js";
import type { EcommerceJson, ImportModeJson } from "#schema/ecommerce/ecommerce_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { ListParams } from "@/core/services/BaseService";
import { OnceKey } from "@/core/services/once";
import { storeFields } from "../shared/fields";
import { newSectionId, newStore, sanitizedStore } from "../shared/model";
import { nextSlug, normalizeSlug } from "../shared/slug";

/**
 * Both extra fields are optional: a store without a domainId, or whose domain was not found, is
 * passed on as it came.
 */
export type ListedStore = EcommerceJson & { domain?: DomainJson; domainHostname?: string };

/** "Minha Loja" → "loja-minha-loja-2025-03-05.json" */
export function exportFileName(name = "", now = new Date()): string {
  // Runs of other characters become one hyphen, and hyphens at the ends are cut. "Café da Vila!"
  // gives "caf-da-vila", since an accented letter is outside a-z. The second fallback is for names
  // with nothing left: "!!!" becomes "-", then "", then "loja".
  const part =
    (name || "loja")
      .toLowerCase()
      .replace(/[^a-z0-9]+/g, "-")
      .replace(/^-+|-+$/g, "") || "loja";
  // toISOString writes the day in UTC, so 22:00 on 5 March at -03:00 is named 2025-03-06.
  return `loja-${part}-${now.toISOString().slice(0, 10)}.json`;
}

export class EcommerceAdminService extends BaseCrudService<EcommerceJson> {
  constructor() {
    // The filter named "enabled" has the same name as the parameter that crudList reads, so the
    // two must be renamed together.
    super({
      calls,
      entityKey: "ecommerce",
      filterModule: "ecommerce",
      fields: storeFields,
      findGridColumns: gridColumns(storeFields, {
        "storeInfo.storeName": { width: "*", minWidth: 180 },
        enabled: { width: 100, cellTemplate: "custom-column-enabled" },
        storeSlug: { width: 260, cellTemplate: "custom-column-links" },
        itemDisplayMode: { width: 170 },
        "catalogFilter.mode": { width: 190 },
        "checkout.allowGuestCheckout": { width: 130, cellTemplate: "custom-column-guests" },
        usePageBuilder: { width: 130, cellTemplate: "custom-column-look" },
      }),
      findFilters: [
        { name: "main", label: "Busca (nome da loja ou slug)", type: "textbox", width: 400 },
        {
          name: "enabled",
          label: "Ativa",
          type: "combobox",
          value: "",
          options: [
            { value: "", text: "Todas" },
            { value: "true", text: "Sim" },
            { value: "false", text: "Não" },
          ],
        },
      ],
    });
    this.setRecord();
  }

  override getModel(): EcommerceJson {
    return newStore();
  }

  /**
   * Works on a JSON copy of the current record, which also drops fields that are undefined.
   */
  sanitizeRecord(): EcommerceJson {
    return sanitizedStore(JSON.parse(JSON.stringify(this.record)) as EcommerceJson);
  }
  /**
   * Does for a record handed in what sanitizeRecord does for the current one; the caller's object
   * stays unchanged.
   */
  override prepareRecord(record: EcommerceJson): EcommerceJson {
    return sanitizedStore(JSON.parse(JSON.stringify(record)) as EcommerceJson);
  }

  /**
   * Lists stores with their hostnames. Parameters not named here travel inside the filter by way
   * of rest, while ids go beside the filter and only when there are some.
   */
  override async crudList({
    main = "",
    conditions = [],
    orConditions = [],
    limit,
    page,
    ids,
    enabled,
    ...rest
  }: ListParams = {}): Promise<ListedStore[]> {
    // The choices "true" and "false" are both non-empty texts, so both add a condition; "" (Todas)
    // adds none. A boolean false would add none either.
    const own = enabled
      ? [{ fieldName: "enabled", fieldType: "BOOLEAN", operator: "EQUALS", value: String(enabled) }]
      : [];
    try {
      // The rest comes first, so the fields written after it win. A limit or page of 0 is left
      // out.
      const filter = {
        ...rest,
        main,
        conditions: [...(conditions as object[]), ...own],
        orConditions,
        ...(limit && { limit }),
        ...(page && { page }),
      };
      const { ecommerceList = [] } = await this.call(calls.list, {
        filter: filter as object,
        ...(ids?.length && { ids }),
      });
      // The await is needed here: without it a rejection from withDomains would pass by the catch
      // below.
      return await this.withDomains(ecommerceList);
    } catch (failure) {
      console.error("Erro ao listar lojas virtuais:", failure);
      // Thrown again after logging, so the caller can tell a failed listing from an empty one.
      throw failure;
    }
  }

  /**
   * Makes one call for the domains of the whole page of stores instead of one per store, then
   * joins the answer by id.
   */
  private async withDomains(stores: EcommerceJson[]): Promise<ListedStore[]> {
    const idOf = ({ domainId }: EcommerceJson) => String(domainId ?? "").trim();
    // Trimmed, without blanks or repeats: domainIds "7", " 7 " and none ask for just "7". With no
    // ids left there is no call.
    const ids = [...new Set(stores.map(idOf).filter(Boolean))];
    if (!ids.length) return stores;
    // An address beside the name keeps no store from showing.
    const { domainList = [] } = await this.call(DomainService.list, { ids }).catch((failure: unknown) => {
      console.error("Os domínios das lojas não vieram:", failure);
      // An empty answer makes domainList fall back to [], so the stores come back without
      // hostnames and the listing goes on.
      return {} as ListResponseJson;
    });
    // Keys are made the same way as in idOf, as trimmed text, or the two sides would not meet.
    const byId = new Map(domainList.map((domain) => [String(domain.id ?? "").trim(), domain]));
    return stores.map((store: ListedStore) => {
      // Stores with a match are copied, not changed in place. A domain or hostname the store
      // already has wins over the one looked up.
      const domain = byId.get(idOf(store));
      return domain
        ? {
            ...store,
            domain: store.domain ?? domain,
            domainHostname: (store.domainHostname || domain.hostname || "").trim().toLowerCase(),
          }
        : store;
    });
  }

  /**
   * Answers with a reason in each refusal. A failed call counts as not available instead of being
   * thrown, so callers need no catch for it.
   */
  async checkSlugAvailable(slug: unknown, exclude = ""): Promise<{ available: boolean; reason?: string }> {
    const wanted = normalizeSlug(String(slug ?? ""));
    if (!wanted) return { available: false, reason: "Slug é obrigatório" };
    try {
      const answer = (await this.call(
        calls.slugAvailable,
        { slug: wanted, ...(exclude && { exclude }) },
        { skipDedup: true },
      )) as { available?: unknown; reason?: string; data?: { available?: unknown; reason?: string } };
      // The facts may come wrapped in data or directly on the answer.
      const facts = answer.data ?? answer;
      // The server leaves out what is false.
      if (facts.available === undefined && facts.reason) return { available: false, reason: facts.reason };
      // Only a real boolean is accepted; a text such as "true" is refused as an invalid answer.
      return typeof facts.available === "boolean"
        ? (facts as { available: boolean; reason?: string })
        : { available: false, reason: "Resposta inválida" };
    } catch (failure) {
      console.error("Erro ao verificar slug:", failure);
      return { available: false, reason: "Erro ao verificar disponibilidade" };
    }
  }

  /** A copy under an address of its own. The domain stays with the first one: it leads to one store. */
  async duplicate(once = new OnceKey()): Promise<EcommerceJson | null> {
    const { id } = this.record;
    // A record that was not saved yet has no id, and nothing is created from it.
    if (!id) return null;
    const source = JSON.parse(JSON.stringify(this.record)) as EcommerceJson;
    let storeSlug = nextSlug(source.storeSlug || "loja");
    // Each refusal moves on by one: "loja" starts at "loja-2", then "loja-3". The bound of 20 is
    // what ends the loop when the check keeps failing, because a failed check also reads as not
    // available.
    for (let tries = 0; tries < 20 && !(await this.checkSlugAvailable(storeSlug)).available; tries++)
      storeSlug = nextSlug(storeSlug);
    // Defaults first, then the source, so fields the source lacks are filled from a new store.
    const merged = { ...newStore(), ...source };
    // These fields come after the merge to override what belongs to the source. Sections get new
    // ids so that the copy and its source share none.
    const copy = {
      ...merged,
      id: "",
      isDefault: false,
      domainId: "",
      storeSlug,
      sections: Array.isArray(merged.sections)
        ? merged.sections.map((section) => ({ ...section, id: newSectionId() }))
        : merged.sections,
    };
    return (await this.call(calls.create, { ecommerce: copy }, { once })).ecommerce ?? null;
  }

  /**
   * Fetches the store, offers it to the browser as a JSON file, and also returns it. It needs a
   * document, so it works only in a page.
   */
  async exportStore(id: string): Promise<EcommerceJson> {
    const { ecommerce } = await this.call(calls.export, { id });
    if (!ecommerce) throw new Error("Resposta de exportação inválida");
    const address = URL.createObjectURL(new Blob([JSON.stringify(ecommerce, null, 2)], { type: "application/json" }));
    const link = Object.assign(document.createElement("a"), {
      href: address,
      download: exportFileName(ecommerce.storeInfo?.storeName),
    });
    document.body.append(link);
    link.click();
    link.remove();
    // The object address holds the blob in memory until it is revoked.
    URL.revokeObjectURL(address);
    return ecommerce;
  }

  async importStore(
    {
      payload,
      mode = "IMPORT_MODE_CREATE",
      targetSlug = "",
      targetId = "",
    }: { payload?: unknown; mode?: ImportModeJson; targetSlug?: string; targetId?: string },
    once = new OnceKey(),
  ): Promise<{ ecommerce?: EcommerceJson; dropped?: string[] }> {
    // An array also has typeof "object", so it needs its own test; null is caught by the first
    // one.
    if (!payload || typeof payload !== "object" || Array.isArray(payload))
      throw new Error("Arquivo inválido: payload da loja ausente");
    return this.call(
      calls.import,
      { ecommerce: payload, mode, targetSlug: targetSlug.trim(), targetId: targetId.trim() },
      { once },
    );
  }
}
