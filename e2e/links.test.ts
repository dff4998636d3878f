// Pages behind links: for people without an account, also where one of the staff looks at them.
import assert from "node:assert/strict";
import { test } from "vitest";
import { askAs, phone, useSystem } from "./system.ts";

const system = useSystem();

// The quote is made through the API by a signed-in user, then answered in a tab of the same
// browser context, where a stored session could slip into the customer's requests.
test("a customer answers his quote behind its link, without anybody's session, after the line was down", async () => {
  const page = await system.signIn(phone);
  const quote = {
    tipo: "orc",
    pessoa: { nome: "Rita", email: "rita@x.example" },
    servicos: [{ servicoNome: "Revisão", valorUnitario: 80, quantidade: 1 }],
  };
  const { pedido } = await askAs<{ pedido: { id: string } }>(page, "POST", "/pedidos", { pedido: quote });
  const { publicDownloadLink } = await askAs<{ publicDownloadLink: string }>(
    page,
    "POST",
    `/pedidos/${pedido.id}/send-by-email`,
    {
      id: pedido.id,
      destEmail: "rita@x.example",
    },
  );

  // In the browser of whoever is signed in.
  const visit = await page.context().newPage();
  // Collects the address of each request that bears one of the three session headers, and has to
  // be empty still once the quote is approved. The listener is in place before the first goto, so
  // the page's opening calls are covered too.
  const carried: string[] = [];
  visit.on("request", (request) => {
    const { token: sent, org: company, "grpc-metadata-tenant": tenant } = request.headers();
    if (sent || company || tenant) carried.push(request.url());
  });
  // Only calls under /api/public/ are cut, so the page itself loads and can show its alert. The
  // route has to go before "Tentar de novo" is clicked, or the second try would fail like the
  // first.
  await visit.route("**/api/public/**", (route) => route.abort());
  // Just the path of the link is used, so the page opens on the system under test whatever host
  // the link names.
  await visit.goto(system.url + new URL(publicDownloadLink).pathname);
  await visit.getByRole("alert").getByText("Não conseguimos abrir este link").waitFor();
  await visit.unroute("**/api/public/**");
  await visit.getByRole("button", { name: "Tentar de novo" }).click();
  await visit.getByRole("button", { name: "Aprovar orçamento" }).click();
  await visit.getByLabel("Seu nome").fill("Rita");
  await visit.getByRole("button", { name: "Aprovar", exact: true }).dblclick();
  await visit.getByText("Você aprovou este orçamento").waitFor();
  assert.deepEqual(carried, []);

  await visit.goto(`${system.url}/documento/guessed`);
  await visit.getByText("Este link não vale mais").waitFor();
  // A link that is not valid stays so, hence no retry here, unlike with the broken line. The text
  // is awaited first because count() does not wait.
  assert.equal(await visit.getByRole("button", { name: "Tentar de novo" }).count(), 0);
});

test("a customer confirms the receipt behind the link that the order shows", async () => {
  const page = await system.signIn();
  const sold = { servicos: [{ servicoNome: "Revisão", valorUnitario: 80, quantidade: 1 }] };
  const { pedido } = await askAs<{ pedido: { id: string } }>(page, "POST", "/pedidos", { pedido: sold });
  await page.goto(`${system.url}/pedidos?id=${pedido.id}`);
  await page.getByRole("tab", { name: "Entrega" }).click();
  await page.getByRole("button", { name: "Link para o cliente confirmar" }).click();
  const link = await page.getByRole("link", { name: /\/recebimento\// }).getAttribute("href");

  const visit = await page.context().newPage();
  await visit.goto(system.url + new URL(link!).pathname);
  await visit.getByLabel("Seu nome").fill("Rita");
  await visit.getByRole("button", { name: "Confirmar recebimento" }).click();
  await visit.getByText("A empresa já sabe que chegou").waitFor();
});
