/*
 * Describes the fields of a listing in one place: caption, type, decimals and the labels of each
 * status. `MarketplaceService` passes them to its base class and builds most of its grid columns
 * from them, so a caption changed here changes there too.
 */
import type { ListingJson } from "#schema/marketplace/marketplace_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";

/**
 * `satisfies` checks the entries against `ListingJson` but keeps their exact keys in the type.
 * Three decimals show a weight to the gram, and one shows a length to the millimetre.
 */
export const listingFields = {
  [OF]: "marketplace.Listing",
  title: { caption: "Título" },
  produtoNome: { caption: "Produto" },
  status: {
    caption: "Situação",
    options: [
      { value: "DRAFT", label: "Rascunho" },
      { value: "ACTIVE", label: "No ar" },
      { value: "PAUSED", label: "Pausado" },
      { value: "UNDER_REVIEW", label: "Em análise" },
      { value: "CLOSED", label: "Encerrado" },
      { value: "ERROR", label: "Com erro" },
    ],
  },
  publishedPrice: { caption: "Preço", type: "currency" },
  publishedQuantity: { caption: "No canal", type: "number" },
  lastError: { caption: "Erro" },
  lastSyncAt: { caption: "Sincronizado em", type: "datetime" },
  externalId: { caption: "Código no canal" },
  description: { caption: "Descrição" },
  categoryId: { caption: "Categoria" },
  warranty: { caption: "Garantia" },
  lengthCm: { caption: "Comprimento (cm)", type: "number", decimals: 1 },
  widthCm: { caption: "Largura (cm)", type: "number", decimals: 1 },
  heightCm: { caption: "Altura (cm)", type: "number", decimals: 1 },
  weightKg: { caption: "Peso (kg)", type: "number", decimals: 3 },
  sku: { caption: "SKU" },
} satisfies Fields<ListingJson>;
