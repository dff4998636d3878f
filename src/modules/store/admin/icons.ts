/**
 * Offers the icons a store can choose, as values without the "ri-" prefix and labels in
 * Portuguese, and brings a typed icon name to that same form.
 */
export const storeIcons = [
  ["store-2-line", "Loja"],
  ["shopping-bag-3-line", "Sacola"],
  ["shopping-basket-2-line", "Cesta"],
  ["gift-line", "Presente"],
  ["t-shirt-line", "Roupas"],
  ["restaurant-line", "Comida"],
  ["cup-line", "Café"],
  ["cake-3-line", "Doces"],
  ["leaf-line", "Natural"],
  ["home-heart-line", "Casa"],
  ["tools-line", "Ferramentas"],
  ["service-line", "Serviço"],
  ["scissors-cut-line", "Beleza"],
  ["book-open-line", "Livros"],
  ["computer-line", "Eletrônicos"],
  ["bear-smile-line", "Pets"],
  ["heart-pulse-line", "Saúde"],
  ["music-2-line", "Música"],
].map(([value, label]) => ({ value: value!, label: label! }));

/**
 * Trimming comes first so that the prefix is found at the start: " ri-gift-line " gives
 * "gift-line".
 */
export const normalizeIcon = (text: string): string =>
  text
    .trim()
    .replace(/^ri-/, "")
    .toLowerCase()
    .replace(/[^a-z0-9-]/g, "");
