import { shallowReactive } from "vue";
import { CartService } from "#schema/ecommerce/ecommerce_calls.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { escapeHtml } from "@/core/format/html";
import { formataDinheiro, quantityText } from "@/core/format/numbers";
import type { FindFilter, GridColumn } from "@/core/services/BaseService";
import { deliveryMethodLabel } from "@/modules/orders/shared/deliveryRows";
import { situationBadge } from "@/modules/orders/shared/orderLists";
import { PedidoService } from "@/modules/orders/shared/PedidoService";
import { itemChips, openSince, storeLinksHtml } from "./cartCells";

const drawn = (html: (cart: PedidoJson) => string): Pick<GridColumn, "cellTemplate" | "allowSorting"> => ({
  allowSorting: false,
  cellTemplate: (_cell, { data }) => html(data),
});
const minutes = "dd/MM/yyyy HH:mm";
const shown = (text: unknown) => escapeHtml(String(text || "—"));
const count = (cart: PedidoJson) =>
  [...(cart.produtos ?? []), ...(cart.servicos ?? [])].reduce(
    (sum, { quantidade }) => sum + Number(quantidade ?? 0),
    0,
  );

/** The carts of the store's visitors. */
export class CartAdminService extends PedidoService {
  storeSlug = "";
  /** Carts lead to the store in which they were filled. Their cells are drawn again once its address is known. */
  readonly slugs = shallowReactive(new Map<string, string>());
  slugReading?: Promise<string>;

  constructor() {
    super("cart");
    this.findGridColumns = this.cartColumns();
  }

  override getFilters(): FindFilter[] {
    return [
      { name: "main", label: "Busca por Número, Nome ou Cpf/Cnpj do cliente", type: "textbox", width: 400 },
      {
        name: "situacao",
        label: "Situação",
        type: "combobox",
        value: "PENDENTE",
        options: [
          { text: "Todos", value: "" },
          { text: "Pendente", value: "PENDENTE" },
          { text: "Fechado", value: "FECHADO" },
          { text: "Cancelado", value: "CANCELADO" },
        ],
      },
      { name: "createdAtGte", label: "Emissão (A partir)", type: "date", extraFilter: true },
      { name: "createdAtLte", label: "Emissão (Até)", type: "date", extraFilter: true },
    ];
  }

  cartColumns(): GridColumn[] {
    return [
      { name: "situacao", caption: "Situação", width: 110, ...drawn(({ situacao }) => situationBadge(situacao)) },
      { name: "numero", caption: "Número", width: 80, alignment: "right" },
      {
        name: "lojaLinks",
        caption: "Links da loja",
        width: 240,
        isSized: true,
        hint: "Links públicos do carrinho e do checkout na loja virtual. Clique para abrir ou no ícone para copiar.",
        ...drawn(({ id, origemId }) => storeLinksHtml(this.slugs.get(origemId ?? "") ?? this.storeSlug, id)),
      },
      { name: "createdAt", caption: "Criado em", type: "datetime", format: minutes, width: 142 },
      { name: "pessoa.nome", caption: "Cliente", width: "*", minWidth: 150, onCard: true },
      {
        name: "cartInformacoes",
        caption: "Informações",
        width: 168,
        hint: "Resumo do carrinho (tempo em aberto; espaço para outras métricas no futuro).",
        ...drawn(({ situacao, createdAt }) => (situacao === "PENDENTE" ? shown(openSince(createdAt)) : "—")),
      },
      { name: "cartItensQty", caption: "Itens", width: 130, ...drawn((cart) => quantityText(count(cart))) },
      {
        name: "valorTotalProduto",
        caption: "Produtos",
        width: 260,
        isSized: true,
        ...drawn(({ produtos = [], valorTotalProduto }) =>
          itemChips(
            produtos.map(({ nome }) => nome),
            valorTotalProduto,
            "product",
          ),
        ),
      },
      {
        name: "valorTotalServico",
        caption: "Serviços",
        width: 260,
        isSized: true,
        ...drawn(({ servicos = [], valorTotalServico }) =>
          itemChips(
            servicos.map(({ servicoNome }) => servicoNome),
            valorTotalServico,
            "service",
          ),
        ),
      },
      {
        name: "deliveryResumo",
        caption: "Entrega / frete",
        width: 230,
        ...drawn(({ delivery }) =>
          shown(
            [
              deliveryMethodLabel(delivery?.deliveryMethod) || delivery?.deliveryZoneName,
              Number(delivery?.shippingFee) > 0 && formataDinheiro(Number(delivery?.shippingFee)),
            ]
              .filter(Boolean)
              .join(" · "),
          ),
        ),
      },
      {
        name: "pagamentos",
        caption: "Pagamentos",
        width: 210,
        ...drawn(({ pagamentos = [] }) =>
          shown(
            pagamentos
              .filter(({ situacao }) => situacao !== "CANCELADO")
              .map(({ formaPagamentoNome }) => formaPagamentoNome)
              .join(", "),
          ),
        ),
      },
      {
        name: "descontosAplicadosCaption",
        caption: "Cupom / desconto",
        width: 160,
        ...drawn(({ cupomCodigo, descontosAplicadosCaption }) => shown(cupomCodigo || descontosAplicadosCaption)),
      },
      { name: "valorTotalPago", caption: "Total pago", type: "currency", width: 110 },
      { name: "valorTotal", caption: "Total", type: "currency", width: 110 },
      { name: "updatedAt", caption: "Atualizado em", type: "datetime", format: minutes, width: 142 },
    ];
  }

  async convertToOrder(): Promise<{ order?: PedidoJson }> {
    const cartId = this.record.id;
    if (!cartId) throw new Error("Nenhum carrinho selecionado");
    return this.call(CartService.convertToOrder, { cartId });
  }

  /** The address of the store that is open, else of the first that has one. */
  async loadStoreSlug(): Promise<string> {
    if (this.storeSlug) return this.storeSlug;
    this.slugReading ??= this.readSlug().finally(() => (this.slugReading = undefined));
    return this.slugReading;
  }

  async readSlug(): Promise<string> {
    try {
      const { EcommerceAdminService } = await import("./EcommerceAdminService");
      const stores = (await new EcommerceAdminService().crudList()).filter(({ storeSlug }) => storeSlug);
      this.storeSlug = (stores.find(({ enabled }) => enabled) ?? stores[0])?.storeSlug ?? "";
      for (const { id = "", storeSlug = "" } of stores) this.slugs.set(id, storeSlug);
    } catch (failure) {
      console.warn("Erro ao carregar slug da loja:", failure);
    }
    return this.storeSlug;
  }
}
