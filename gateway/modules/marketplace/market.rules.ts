/** The simulated channel's page for buyers. */
import { notFound, invalid } from "../../core/errors.ts";
import { definePage, demoPage, escapeHtml } from "../../core/pages.ts";
import { path } from "../../core/rules.ts";
import { adNamed, allAds, buy } from "./channel.ts";

// Takes a purchase without a login, as a buyer belongs to no company. The ad is looked up anew
// because the page may be out of date by the time somebody buys.
path(
  "POST",
  "/public/mercado",
  (body, { store }) => {
    const { id, quantity } = body as { id?: string; quantity?: number };
    const ad = adNamed(store, id ?? "");
    // A missing, zero or unreadable quantity becomes 1, and 2.9 becomes 2. Negative numbers, and
    // fractions such as 0.5 that are cut to 0, are refused below.
    const wanted = Math.trunc(Number(quantity) || 1);
    if (!ad) throw notFound("Este anúncio saiu do ar.");
    if (wanted < 1 || wanted > ad.quantity) throw invalid(`Restam ${ad.quantity} unidades.`, "quantity");
    return { id: buy(store, ad.id, wanted).id };
  },
  { public: true },
);

definePage("/mercado", (store) => {
  // Paused and sold-out ads are left out, so the input's maximum is at least 1. That limit binds
  // only the browser; the purchase checks the quantity again.
  const cards = allAds(store)
    .filter(({ paused, quantity }) => !paused && quantity > 0)
    .map(
      (ad) => `<form data-id="${escapeHtml(ad.id)}">
    <strong>${escapeHtml(ad.title)}</strong><div>${escapeHtml(ad.price.toLocaleString("pt-BR", { style: "currency", currency: "BRL" }))}</div>
    <p class="intro">${ad.quantity} disponíveis · ${escapeHtml(ad.id)}</p>
    <input name="quantity" type="number" min="1" max="${ad.quantity}" value="1" aria-label="Quantidade"> <button>Comprar</button> <output></output></form>`,
    );
  // The script sends each form's ad id and quantity to the purchase path above and shows the
  // order's id or the refusal.
  return demoPage({
    title: "Marketplace de demonstração",
    intro: "Assim os compradores veem os anúncios das empresas deste servidor. Nenhum dinheiro se move.",
    body: cards.join("") || "<p>Nenhum anúncio no ar.</p>",
    style:
      "form { margin-top: 16px; padding: 16px 20px; border: 1px solid var(--line); border-radius: 10px; background: var(--card); } input { width: 64px; padding: 6px; font: inherit; } button { padding: 6px 14px; font: inherit; }",
    script: `for (const form of document.querySelectorAll("form")) form.addEventListener("submit", async (event) => {
      event.preventDefault();
      const answer = await fetch("/api/public/mercado", { method: "POST", body: JSON.stringify({ id: form.dataset.id, quantity: Number(form.quantity.value) }) });
      const read = await answer.json();
      form.querySelector("output").textContent = answer.ok ? "Comprado: pedido " + read.id : read.message;
    });`,
  });
});
