/*
 * Gives the app its access to marketplace listings: the common record handling comes from
 * `BaseCrudService`, set up here with fields and grid columns, and the methods add calls for
 * publishing, stock, orders and categories. Calls in which the channel may have to work through
 * many listings or orders get a longer timeout than the default. Category lookups take the channel
 * and, optionally, one integration.
 */
import { MarketplaceService as calls } from "#schema/marketplace/marketplace_calls.js";
import type { ListingJson } from "#schema/marketplace/marketplace_pb.js";
import { gridColumns } from "@/core/fields/columns";
import type { AnyRecord, ListParams } from "@/core/services/BaseService";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { OnceKeys } from "@/core/services/once";
import { listingFields } from "./listingFields";

/** Each listing is a call of its own at the channel. */
const CHANNEL_TIMEOUT = 120_000;

/** The company's ads on outside channels. */
export default class MarketplaceService extends BaseCrudService<ListingJson> {
  private readonly once = new OnceKeys();

  constructor() {
    // The grid shows the columns in the order of this array, which is why `gridColumns` is called
    // three times, between columns written out by hand. Photo, stock and status are drawn by
    // templates of their own.
    super({
      calls,
      entityKey: "listing",
      filterModule: "marketplace",
      fields: listingFields,
      findGridColumns: [
        { name: "photo", caption: "", width: 52, cellTemplate: "custom-column-photo", allowSorting: false },
        ...gridColumns(listingFields, {
          title: { width: "*", minWidth: 220 },
          produtoNome: { width: 200, visible: false },
          publishedPrice: { width: 110 },
        }),
        {
          name: "stock",
          caption: "Estoque",
          width: 90,
          alignment: "right",
          cellTemplate: "custom-column-stock",
          allowSorting: false,
        },
        ...gridColumns(listingFields, { publishedQuantity: { width: 100, onCard: true } }),
        { name: "status", caption: "Situação", width: 130, cellTemplate: "custom-column-status", onCard: true },
        ...gridColumns(listingFields, { lastError: { width: 240, onCard: true }, lastSyncAt: { width: 150 } }),
      ],
    });
    this.record = this.getModel();
  }

  /**
   * A new listing starts as a draft with the same channel, condition and listing type that
   * `listingOf` gives one made from a product.
   */
  override getModel(): ListingJson {
    return {
      id: "",
      channel: "mercadolivre",
      produtoId: "",
      title: "",
      condition: "new",
      listingTypeId: "gold_special",
      attributes: {},
      freeShipping: false,
      status: "DRAFT",
    };
  }

  readonly getReportConfig = () => [{ grpcReportCategory: "marketplace_relatorios" }];

  override buildListRequest({ produtoIds, ...params }: ListParams): AnyRecord {
    // With `produtoIds` the request holds nothing else: filter, order and paging of the list are
    // dropped, so the answer is not narrowed by what the grid has set.
    return produtoIds ? { produtoIds } : super.buildListRequest(params);
  }

  publish(ids: string[]) {
    return this.call(calls.publish, { ids }, { timeout: CHANNEL_TIMEOUT });
  }

  syncStock(ids: string[]) {
    return this.call(calls.syncStock, { ids }, { timeout: CHANNEL_TIMEOUT });
  }

  async pullOrders() {
    const once = this.once.of("pull");
    const answer = await this.call(calls.pullOrders, {}, { once, timeout: CHANNEL_TIMEOUT });
    // Stands after the await on purpose: a call that throws never gets here, so the key is renewed
    // only once a pull was answered.
    once.renew();
    return answer;
  }

  suggestCategory(channel: string, query: string, integrationId = "") {
    return this.call(calls.suggestCategory, { channel, query, integrationId });
  }

  browseCategories(channel: string, parentId = "", integrationId = "") {
    return this.call(calls.browseCategories, { channel, integrationId, parentId });
  }

  /** What the channel calls one of its categories; empty for one that it does not know. */
  async categoryName(channel: string, categoryId: string, integrationId = ""): Promise<string> {
    // The category itself is passed as the parent to browse, and the names on the path to it are
    // joined, as in "Casa > Cozinha". Without a path the result is an empty string.
    const { path = [] } = await this.browseCategories(channel, categoryId, integrationId);
    return path.map(({ name }) => name).join(" > ");
  }

  async listCategoryAttributes(channel: string, categoryId: string, integrationId = "") {
    return (await this.call(calls.listCategoryAttributes, { channel, categoryId, integrationId })).attributes ?? [];
  }
}
