// Stands in for the local connector: the program on a cashier's machine that reaches its printers, scale, cash drawer
// and card terminal. It prints into a folder, and its panel shows the prints and plays the devices.
import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, readdirSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { whenNpmEnds } from "./project.js";

const MAX_BODY = 32 * 1024 * 1024;
const types = { pdf: "application/pdf", xml: "text/plain", txt: "text/plain", json: "text/plain" };

class Refusal extends Error {}
class LostAnswer extends Error {}

const bluetooth = [
  { endereco: "00:11:22:33:44:55", nome: "Impressora do balcão" },
  { endereco: "00:11:22:33:44:66", nome: "Impressora portátil" },
];

/** Whether an address is in the local network. This machine itself is refused: a caller could reach its services otherwise. */
export const isPrivate = (host) =>
  /^(10\.\d+|192\.168|172\.(1[6-9]|2\d|3[01]))\.\d+\.\d+$/.test(host) &&
  host.split(".").every((part) => Number(part) < 256);

const money = (value) => Number(value).toLocaleString("pt-BR", { style: "currency", currency: "BRL" });
const escape = (text) => String(text).replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);

/** Starts the connector; resolves to its address and the call that ends it. */
export async function startConnector({ port = 5000, folder }) {
  const prints = join(folder, "impressoes");
  mkdirSync(prints, { recursive: true });
  const idFile = join(folder, "maquina.txt");
  if (!existsSync(idFile)) writeFileSync(idFile, randomUUID());

  const devices = {
    balanca: true,
    gaveta: true,
    cupomNfcePdf: false,
    peso: 0.75,
    cartao: "aprova",
    viaUnica: false,
    impressorasDesligadas: "",
  };
  const transactions = new Map();
  const events = [];
  function note(text) {
    events.unshift({ at: new Date().toLocaleTimeString("pt-BR"), text });
    events.splice(30);
  }
  let address = "";

  function print(kind, extension, content) {
    const number = String(readdirSync(prints).length + 1).padStart(4, "0");
    const name = `${number}-${kind}.${extension}`;
    writeFileSync(join(prints, name), content);
    note(`Impresso: ${name}`);
  }

  function printReceipts(receipts) {
    for (const receipt of receipts ?? []) if (receipt) print("comprovante", "txt", String(receipt));
  }

  function cancel(transaction) {
    transaction.status = "CANCELADA";
    note(`Cartão: ${money(transaction.valor)} cancelado`);
  }

  const commands = {
    "/api/info": () => ({
      idDaMaquina: readFileSync(idFile, "utf8").trim(),
      painelUrl: address,
      balancaLigada: devices.balanca,
      gavetaDinheiroLigada: devices.gaveta,
      cupomNfcePdf: devices.cupomNfcePdf,
    }),
    "/api/etiqueta/imprime": (label) => print("etiqueta", "json", JSON.stringify(label, null, 2)),
    "/api/pdf/imprime"({ pdf, comprovanteTef }) {
      const content = Buffer.from(String(pdf ?? ""), "base64");
      if (!content.subarray(0, 5).equals(Buffer.from("%PDF-"))) throw new Refusal("O documento enviado não é um PDF.");
      print("documento", "pdf", content);
      printReceipts(comprovanteTef);
    },
    "/api/nfe/imprime"({ xml, comprovanteTef }) {
      if (!String(xml ?? "").includes("<")) throw new Refusal("O XML da nota não chegou à impressora.");
      print("nfce", "xml", String(xml));
      printReceipts(comprovanteTef);
    },
    "/api/escpos/impressoras": () => ({ impressoras: bluetooth }),
    "/api/escpos/imprime"({ endereco, host, porta, bytes }) {
      const name = endereco ? bluetooth.find((printer) => printer.endereco === endereco)?.nome : host;
      if (!name) throw new Refusal("A impressora não está pareada com este computador.");
      if (host && !isPrivate(host)) throw new Refusal(`O endereço ${host} não é de uma impressora da rede da empresa.`);
      const isOff = devices.impressorasDesligadas
        .split(/[\s,;]+/)
        .some((off) => off && name.toLowerCase().includes(off.toLowerCase()));
      if (isOff) throw new Refusal("A impressora não respondeu. Confira se está ligada e com papel.");
      const content = Buffer.from(String(bytes ?? ""), "base64").toString("latin1");
      // The text without the printer's commands.
      const text = content.replace(/\x1d\(k..1[ACEQ].{1,2}|\x1d\(k..1P0/gs, "").replace(/\x1b@|\x1b[aE].|\x1dV./gs, "");
      print("recibo", "txt", `${name}${porta ? `:${porta}` : ""}\n\n${text}`);
    },
    "/api/balanca/peso"() {
      if (!devices.balanca) throw new Refusal("A balança está desligada.");
      return { peso: devices.peso };
    },
    "/api/gaveta/abre"() {
      if (!devices.gaveta) throw new Refusal("A gaveta de dinheiro está desligada.");
      note("Gaveta aberta");
    },
    "/api/tef/crt"({ valor, tipoCartao, parcelas, chave }) {
      if (!(valor > 0)) throw new Refusal("O valor da transação deve ser maior que zero.");
      const before = chave && [...transactions.values()].find((transaction) => transaction.chave === chave);
      if (before && before.status !== "CANCELADA") return before.answer;
      if (devices.cartao === "falha") throw new Refusal("O terminal de cartão não está conectado.");
      if (devices.cartao === "recusa") {
        note(`Cartão: ${money(valor)} recusado`);
        return { statusTransacao: "RECUSADA", mensagemOperador: "Transação não autorizada pelo banco" };
      }
      const transacaoId = String(transactions.size + 1).padStart(6, "0");
      const codigoAutorizacao = String(Math.floor(Math.random() * 1e6)).padStart(6, "0");
      const receipt = (copy) =>
        [
          "REDE EXEMPLO",
          `${tipoCartao === "debito" ? "DÉBITO" : "CRÉDITO"} ${parcelas > 1 ? `EM ${parcelas} VEZES` : "À VISTA"}`,
          `VALOR: ${money(valor)}`,
          `NSU: ${transacaoId}  AUT: ${codigoAutorizacao}`,
          copy,
        ].join("\n");
      const receipts = devices.viaUnica
        ? { comprovanteViaUnica: receipt("VIA ÚNICA") }
        : {
            comprovanteViaCliente: receipt("VIA DO CLIENTE"),
            comprovanteViaEstabelecimento: receipt("VIA DO ESTABELECIMENTO"),
          };
      const answer = {
        statusTransacao: "APROVADA",
        mensagemOperador: "Transação autorizada",
        ...receipts,
        codigoAutorizacao,
        redeAdquirente: "REDE EXEMPLO",
        transacaoId,
        codigoControle: randomUUID(),
      };
      transactions.set(transacaoId, { valor, status: "PENDENTE", chave, answer });
      note(`Cartão: ${money(valor)} aprovado`);
      // Simulates a lost answer: the card is charged, but the caller is never told.
      if (devices.cartao === "perde") throw new LostAnswer();
      return answer;
    },
    "/api/tef/desfaz"({ chave }) {
      const transaction = [...transactions.values()].find((candidate) => candidate.chave === chave);
      if (transaction?.status === "CONFIRMADA")
        throw new Refusal("Essa transação já foi confirmada. Cancele pelo comprovante.");
      if (transaction?.status === "PENDENTE") cancel(transaction);
    },
    "/api/tef/confirma"({ transacaoId }) {
      const transaction = transactions.get(transacaoId);
      if (!transaction || transaction.status === "CANCELADA")
        throw new Refusal("O terminal não tem essa transação para confirmar.");
      transaction.status = "CONFIRMADA";
      return { status: transaction.status };
    },
    "/api/tef/cancela-todas"() {
      for (const transaction of transactions.values()) if (transaction.status !== "CANCELADA") cancel(transaction);
    },
    "/api/tef/cancela"({ cartaoComprovante }) {
      const transaction = transactions.get(/NSU: (\d+)/.exec(cartaoComprovante ?? "")?.[1]);
      if (!transaction) throw new Refusal("O terminal não encontrou essa transação.");
      if (transaction.status === "CANCELADA") throw new Refusal("Essa transação já foi cancelada.");
      cancel(transaction);
    },
    /** The panel: what the devices are to do next. */
    "/api/simulador"(wishes) {
      for (const [name, value] of Object.entries(wishes)) {
        if (typeof value === typeof devices[name]) devices[name] = value;
      }
      return devices;
    },
  };

  const server = createServer(async (request, response) => {
    const send = (status, type, body) => {
      response.writeHead(status, {
        "Content-Type": `${type}; charset=utf-8`,
        "Cache-Control": "no-store",
        "X-Content-Type-Options": "nosniff",
      });
      response.end(body);
    };
    try {
      if (!isFromThisMachine(request))
        return send(403, "application/json", JSON.stringify({ message: "Acesso recusado." }));
      const { origin } = request.headers;
      if (origin) {
        response.setHeader("Access-Control-Allow-Origin", origin);
        response.setHeader(
          "Access-Control-Allow-Headers",
          request.headers["access-control-request-headers"] ?? "content-type",
        );
        response.setHeader("Access-Control-Allow-Private-Network", "true");
        response.setHeader("Vary", "Origin");
      }
      if (request.method === "OPTIONS") return response.writeHead(204).end();

      const path = new URL(request.url, "http://localhost").pathname;
      if (path === "/")
        return send(200, "text/html", panel({ devices, events, files: readdirSync(prints).sort().reverse() }));
      const file = /^\/impressoes\/(\d{4}-[a-z]+\.([a-z]+))$/.exec(path);
      if (file && existsSync(join(prints, file[1])))
        return send(200, types[file[2]], readFileSync(join(prints, file[1])));
      if (!Object.hasOwn(commands, path))
        return send(404, "application/json", JSON.stringify({ message: "O Corvane não conhece esta operação." }));
      // A GET request may read only: a picture or link on any page can send one.
      if (request.method !== "POST" && path !== "/api/info")
        return send(405, "application/json", JSON.stringify({ message: "Use POST." }));
      const answer = await commands[path](await readBody(request));
      send(200, "application/json", JSON.stringify(answer ?? {}));
    } catch (error) {
      if (error instanceof LostAnswer) return request.socket.destroy();
      const isKnown = error instanceof Refusal;
      if (!isKnown) console.error(error);
      send(
        isKnown ? 422 : 500,
        "application/json",
        JSON.stringify({ message: isKnown ? error.message : "Falha inesperada no Corvane." }),
      );
    }
  });
  await new Promise((ready, fail) => server.once("error", fail).listen(port, "127.0.0.1", ready));
  address = `http://localhost:${server.address().port}`;
  return { address, prints, close: () => (server.closeAllConnections(), new Promise((done) => server.close(done))) };
}

const isLocal = (host = "") => /^(localhost|127\.0\.0\.1|\[::1\])(:\d+)?$/.test(host);

/** Only pages of this machine may call: any other site could print, charge cards and open the drawer. */
function isFromThisMachine({ headers }) {
  return isLocal(headers.host) && (!headers.origin || isLocal(headers.origin.replace(/^https?:\/\//, "")));
}

async function readBody(request) {
  const parts = [];
  let size = 0;
  for await (const part of request) {
    if ((size += part.length) > MAX_BODY) throw new Refusal("O documento é grande demais.");
    parts.push(part);
  }
  try {
    const body = JSON.parse(Buffer.concat(parts).toString() || "{}");
    if (typeof body === "object" && body !== null) return body;
  } catch {
    // The refusal follows below.
  }
  throw new Refusal("O Corvane não entendeu o pedido.");
}

function panel({ devices, events, files }) {
  const option = (value, text) =>
    `<option value="${value}"${devices.cartao === value ? " selected" : ""}>${text}</option>`;
  const tick = (name, text) =>
    `<label><input type="checkbox" name="${name}"${devices[name] ? " checked" : ""}> ${text}</label>`;
  return `<!doctype html>
<html lang="pt-BR"><head><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>Corvane</title>
<style>
  :root { color-scheme: light dark; }
  body { max-width: 760px; margin: 0 auto; padding: 24px 16px; font: 15px/1.5 system-ui, sans-serif; }
  h1 { font-size: 20px; } h2 { margin-top: 28px; font-size: 16px; }
  form { display: flex; flex-wrap: wrap; gap: 16px; align-items: center; }
  input[type=number] { width: 90px; } input, select { font: inherit; }
  li { margin: 4px 0; } small { opacity: .7; }
</style></head>
<body>
  <h1>Corvane <small>simulador</small></h1>
  <form>
    ${tick("balanca", "Balança")} <label>Peso (kg) <input type="number" name="peso" step="0.001" min="0" value="${devices.peso}"></label>
    ${tick("gaveta", "Gaveta de dinheiro")} ${tick("cupomNfcePdf", "Cupom da NFC-e em PDF")} ${tick("viaUnica", "Comprovante em via única")}
    <label>Impressoras desligadas <input name="impressorasDesligadas" placeholder="192.168.0.50, portátil" value="${escape(devices.impressorasDesligadas)}"></label>
    <label>Cartão <select name="cartao">${option("aprova", "aprova")}${option("recusa", "recusa")}${option("perde", "aprova, e a resposta se perde")}${option("falha", "terminal fora do ar")}</select></label>
  </form>
  <h2>Impressões</h2>
  <ul>${files.map((name) => `<li><a href="/impressoes/${name}">${escape(name)}</a></li>`).join("") || "<li>Nada impresso ainda.</li>"}</ul>
  <h2>Acontecimentos</h2>
  <ul>${events.map(({ at, text }) => `<li><small>${at}</small> ${escape(text)}</li>`).join("") || "<li>Nenhum ainda.</li>"}</ul>
  <script>
    const form = document.querySelector("form");
    form.addEventListener("change", ({ target }) => fetch("/api/simulador", {
      method: "POST",
      body: JSON.stringify({ [target.name]: target.type === "checkbox" ? target.checked : target.type === "number" ? Number(target.value) : target.value }),
    }));
    setInterval(async () => {
      const page = new DOMParser().parseFromString(await (await fetch("/")).text(), "text/html");
      const fresh = [...page.querySelectorAll("ul")];
      document.querySelectorAll("ul").forEach((list, index) => list.replaceWith(fresh[index]));
    }, 2000);
  </script>
</body></html>`;
}

if (process.argv[1] && resolve(process.argv[1]) === fileURLToPath(import.meta.url)) {
  const { ORBIVA_DATA } = process.env;
  const data = ORBIVA_DATA ? resolve(ORBIVA_DATA) : fileURLToPath(new URL("../.data", import.meta.url));
  try {
    const { address, prints } = await startConnector({ folder: join(data, "connector") });
    console.log(`The connector's stand-in is ready at ${address}\nIt prints into ${prints}`);
    whenNpmEnds(() => process.exit(0));
  } catch (error) {
    console.error(
      error.code === "EADDRINUSE" ? `Port ${error.port} is in use: the connector may be running already.` : error,
    );
    process.exit(1);
  }
}
