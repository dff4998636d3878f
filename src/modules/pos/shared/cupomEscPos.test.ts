import { expect, it } from "vitest";
import { CupomEscPos, geraComprovanteVenda, geraCupomNfce, geraTesteImpressao, leXmlNfce } from "./cupomEscPos";
import { plain } from "../escPos";

const read = (bytes: Uint8Array | number[]) => [...bytes].map((byte) => String.fromCharCode(byte)).join("");
const lines = (bytes: Uint8Array) =>
  read(bytes)
    .replace(/\x1b@|\x1ba[\0\x01]|\x1bE[\0\x01]/g, "")
    .split("\n");
const inner = (cupom: CupomEscPos) => read(cupom.bytes.slice(2)).replace("\n", "");

it("writes one printable byte for each character, and no commands out of names", () => {
  expect(plain("Pão de Açúcar × 2 – “bom”\x1bp\0 漢")).toBe('Pao de Acucar x 2 - "bom"p ?');
});

it("puts two texts to the edges, and never cuts the right one", () => {
  expect(inner(new CupomEscPos(12).colunado("Café da casa", "9,90"))).toBe("Cafe da 9,90");
  expect(inner(new CupomEscPos(12).colunado("A", "9,90"))).toBe("A       9,90");
  expect(inner(new CupomEscPos(5).colunado("Total", "12345"))).toBe(" 12345");
});

it("tells the printer how long a QR code is", () => {
  const code = new CupomEscPos(32).qrcode("x".repeat(300)).bytes;
  expect(read(code)).toContain("\x1d(k\x2f\x011P0");
  expect(read(code)).toContain("\x1d(k\x03\x001C\x04");
  expect(lines(geraTesteImpressao(32))[1]).toBe("12345678901234567890123456789012");
});

it("prints a sale whose lines add up", () => {
  const sale = {
    numero: 7,
    createdAt: "2026-05-01T12:00:00Z",
    valorTotal: 94.6,
    acrescimoValor: 8.6,
    produtos: [{ codigo: "10", nome: "Pizza", un: "UN", quantidade: 1, valorUnitario: 80, valorTotal: 80 }],
    servicos: [{ servicoNome: "Entrega", quantidade: 1, un: "UN", valorUnitario: 6, total: 6 }],
    pagamentos: [
      { formaPagamentoNome: "Pix", valorPago: 50, situacao: "CANCELADO" },
      { formaPagamentoNome: "Dinheiro", valorPago: 100, situacao: "EFETIVADO" },
    ],
  };
  const text = lines(geraComprovanteVenda(sale, { name: "Cantina" }, 32));
  const amounts = text.flatMap(
    (line) => /^(QTD|DESC|ACRES|TOTAL|Pix|Dinheiro|TROCO).*?([\d.,]+)$/.exec(line)?.slice(1) ?? [],
  );
  expect(amounts).toEqual(["QTD", "2", "ACRES", "8,60", "TOTAL", "94,60", "Dinheiro", "100,00", "TROCO", "5,40"]);
  expect([
    text.includes("CANCELADO"),
    lines(geraComprovanteVenda({ ...sale, situacao: "CANCELADO" }, { name: "Cantina" }, 32)).some(
      (line) => line.trim() === "CANCELADO",
    ),
  ]).toEqual([false, true]);
});

it("reads a note by the exact names of its elements", () => {
  const key = "3526".padEnd(44, "1");
  const xml = `<nfeProc><NFe><infNFe versao="4.00" Id="NFe${key}"><ide><serie>2</serie><nNF>15</nNF><tpAmb>2</tpAmb><tpEmis>9</tpEmis></ide><emit><CNPJ>12345678000195</CNPJ><xNome>Serra &amp; Azul</xNome></emit>
    <dest><CPF></CPF><CNPJ>12345678000195</CNPJ></dest><det nItem="1"><prod><cProd>10</cProd><xProd><![CDATA[Café <500 g>]]></xProd><qCom>2.0000</qCom><vProd>20.00</vProd></prod></det>
    <total><ICMSTot><vProd>20.00</vProd><vNF>20.00</vNF></ICMSTot></total><pag><detPag><tPag>77</tPag><vPag>20.00</vPag></detPag></pag></infNFe></NFe></nfeProc>`;
  expect(leXmlNfce(xml)).toMatchObject({
    chave: key,
    contingencia: true,
    emitente: { nome: "Serra & Azul" },
    consumidor: { documento: "12345678000195" },
    itens: [{ descricao: "Café <500 g>", quantidade: 2 }],
    pagamentos: [{ forma: "Outros", valor: 20 }],
  });
  const coupon = lines(geraCupomNfce(xml));
  const lettered = `35261212ABC34501DE35${"1".repeat(24)}`;
  expect(lines(geraCupomNfce(xml.replace(key, lettered), 64))).toContain(`${lettered.replace(/(.{4})(?=.)/g, "$1 ")}`);
  expect(coupon).toEqual(expect.arrayContaining(["EMITIDA EM CONTINGENCIA", "Pendente de autorizacao"]));
  expect(lines(geraCupomNfce(xml, 48, "NFC-e CANCELADA - SEM VALOR FISCAL"))).toContain(
    "NFC-e CANCELADA - SEM VALOR FISCAL",
  );
  expect(() => geraCupomNfce("<nfe/>")).toThrow("XML da NFC-e sem chave de acesso");
});
