/** Ready-made e-mails. A link marked as "unsubscribe" becomes each reader's own way out. */
export interface BuiltInTemplate {
  id: string;
  name: string;
  channel: "email";
  category: string;
  description: string;
  /** Class name of the template's icon. */
  icon: string;
  htmlContent: string;
  jsonContent: string;
}

const page = (...rows: string[]) =>
  `<table role="presentation" width="100%" cellpadding="0" cellspacing="0" style="max-width:600px;margin:0 auto;font-family:Arial,sans-serif;color:#1f2937">${rows.join("")}</table>`;
const row = (style: string, content: string) => `<tr><td style="${style}">${content}</td></tr>`;
const button = (text: string, style: string) =>
  `<a href="#" style="display:inline-block;padding:12px 28px;border-radius:6px;font-weight:bold;text-decoration:none;${style}">${text}</a>`;
const grid = (...cells: string[]) =>
  `<table role="presentation" width="100%" cellpadding="0" cellspacing="8"><tr>${cells.map((cell) => `<td width="${Math.floor(100 / cells.length)}%" style="padding:16px;border:1px solid #e5e7eb;border-radius:8px;text-align:center;vertical-align:top">${cell}</td>`).join("")}</tr></table>`;
const heading = (text: string, style = "") => `<h2 style="margin:0 0 12px;font-size:20px;${style}">${text}</h2>`;
const line = (text: string, style = "") =>
  `<p style="margin:0 0 8px;font-size:14px;line-height:1.5;${style}">${text}</p>`;
const wayOut = (text: string, color: string) =>
  `<a href="#" data-link="unsubscribe" style="color:${color}">${text}</a>`;
const product = (name: string, price: string) =>
  `${line(`<strong>${name}</strong>`)}${line(price, "color:#6d28d9;font-weight:bold")}`;
const article = (number: number, text: string) =>
  `${line(`<strong>Artigo ${number}</strong>`, "margin-bottom:2px")}${line(text, "color:#6b7280")}`;
const stage = (number: number, title: string, text: string) =>
  `${line(`<strong style="color:#0f766e;font-size:22px">${number}</strong>`)}${line(`<strong>${title}</strong>`)}${line(text, "color:#6b7280")}`;

const promotional = page(
  row("padding:24px;background:#ffffff;text-align:center", `<h1 style="margin:0;font-size:24px">{{empresa}}</h1>`),
  row(
    "padding:48px 24px;background-color:#7c3aed;background-image:linear-gradient(135deg,#7c3aed,#4c1d95);color:#ffffff;text-align:center",
    `${heading("Oferta Especial", "font-size:32px;color:#ffffff")}${line("Somente para você, {{nome}}!", "margin-bottom:24px;font-size:16px;color:#ffffff")}${button("Aproveitar Agora", "background:#ffffff;color:#6d28d9")}`,
  ),
  row(
    "padding:24px;background:#ffffff",
    `${heading("Destaques para você")}${grid(product("Produto 1", "R$ 99,90"), product("Produto 2", "R$ 149,90"))}`,
  ),
  row(
    "padding:20px;background:#f3f4f6;text-align:center",
    `${line("{{empresa}}", "color:#6b7280")}${line(`Para não receber mais estes e-mails, ${wayOut("cancele aqui", "#6b7280")}.`, "font-size:12px;color:#6b7280")}`,
  ),
);

const newsletter = page(
  row(
    "padding:32px 24px;background:#111827;text-align:center",
    `<h1 style="margin:0 0 8px;font-size:24px;color:#ffffff">Newsletter {{empresa}}</h1>${line("As novidades da semana", "color:#d1d5db")}`,
  ),
  row(
    "padding:24px;background:#ffffff",
    `${heading("Destaque")}${line("Escreva aqui a novidade mais importante da semana.")}<a href="#" style="color:#1d4ed8">Leia mais →</a>`,
  ),
  row(
    "padding:0 24px 24px;background:#ffffff",
    `${heading("Artigos")}${article(1, "Uma linha sobre o primeiro artigo.")}${article(2, "Uma linha sobre o segundo artigo.")}${article(3, "Uma linha sobre o terceiro artigo.")}`,
  ),
  row(
    "padding:20px;background:#111827;text-align:center",
    `${line("{{empresa}}", "color:#d1d5db")}${line(wayOut("Cancelar inscrição", "#d1d5db"), "font-size:12px")}`,
  ),
);

const welcome = page(
  row("padding:24px;background:#ffffff;text-align:center", `<h1 style="margin:0;font-size:24px">{{empresa}}</h1>`),
  row(
    "padding:40px 24px;background:#ecfdf5;text-align:center",
    `${heading("Bem-vindo(a), {{nome}}!", "font-size:26px")}${line("Que bom ter você com a gente.", "margin-bottom:24px")}${button("Começar Agora", "background:#0f766e;color:#ffffff")}`,
  ),
  row(
    "padding:24px;background:#ffffff",
    grid(
      stage(1, "Configure", "Ajuste suas preferências"),
      stage(2, "Explore", "Conheça as funcionalidades"),
      stage(3, "Aproveite", "Comece a usar"),
    ),
  ),
  row(
    "padding:20px;background:#f3f4f6;text-align:center",
    line("{{empresa}} | {{email}}", "font-size:12px;color:#6b7280"),
  ),
);

export const builtInTemplates: readonly BuiltInTemplate[] = [
  {
    id: "promotional",
    name: "Promocional",
    category: "marketing",
    description: "Layout promocional com hero, CTA e destaque de produto",
    icon: "ri-price-tag-3-line",
    htmlContent: promotional,
  },
  {
    id: "newsletter",
    name: "Newsletter",
    category: "informativo",
    description: "Newsletter com seções de conteúdo e artigos",
    icon: "ri-newspaper-line",
    htmlContent: newsletter,
  },
  {
    id: "welcome-email",
    name: "Boas-vindas",
    category: "onboarding",
    description: "E-mail de boas-vindas com apresentação e CTA",
    icon: "ri-hand-heart-line",
    htmlContent: welcome,
  },
].map((template) => ({ ...template, channel: "email", jsonContent: "" }));
