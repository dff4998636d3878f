/** Makes the signed file: the document with a page that lists the signers, and how to verify it. Runs in a worker thread. */
import { PDFDocument, rgb, StandardFonts } from "@cantoo/pdf-lib";
import type { EnvelopeJson } from "#schema/esign/esign_pb.js";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { masked } from "./masked.ts";

/** Replace characters that the standard PDF fonts lack: they have only those of Western Europe. */
const plain = (text: string) =>
  text
    .replace(/[–—]/g, "-")
    .replace(/[“”]/g, '"')
    .replace(/[^\x20-\x7e\xa0-\xff]/g, "?");

export async function isPdf(content: Uint8Array): Promise<boolean> {
  if (!Buffer.from(content.subarray(0, 1024)).includes("%PDF-")) return false;
  return PDFDocument.load(content, { updateMetadata: false }).then(
    (document) => document.getPageCount() > 0,
    () => false,
  );
}

export interface Seal {
  original: Uint8Array;
  envelope: EnvelopeJson;
  address: string;
  drawings: Map<string, Uint8Array>;
  /** Adds no mark to the pages of the document itself. */
  isHidden: boolean;
}

export async function sealed({ original, envelope, address, drawings, isHidden }: Seal): Promise<Uint8Array> {
  const document = await PDFDocument.load(original, { updateMetadata: false });
  const [font, bold, hand] = await Promise.all(
    [StandardFonts.Helvetica, StandardFonts.HelveticaBold, StandardFonts.TimesRomanItalic].map((name) =>
      document.embedFont(name),
    ),
  );
  const grey = rgb(0.35, 0.4, 0.46);
  if (!isHidden) {
    for (const page of document.getPages())
      page.drawText(plain(`Assinado eletronicamente. Código ${envelope.verificationCode}`), {
        x: 24,
        y: 12,
        size: 7,
        font,
        color: grey,
      });
  }
  let page = document.addPage([595, 842]);
  let y = 790;
  const write = (text: string, { size = 10, face = font!, color = rgb(0.1, 0.15, 0.2), x = 48 } = {}) => {
    if (y < 60) [page, y] = [document.addPage([595, 842]), 790];
    page.drawText(plain(text).slice(0, 110), { x, y, size, font: face, color });
    y -= size * 1.6;
  };
  write("Assinaturas", { size: 18, face: bold! });
  write(envelope.title ?? "", { size: 12 });
  write(`Código de verificação: ${envelope.verificationCode}`);
  write(`Confira em ${address}`);
  if (envelope.userName) write(`Enviado por ${envelope.userName}`);
  write(`SHA-256 do documento: ${envelope.hash}`, { size: 8, color: grey });
  y -= 12;
  for (const signer of envelope.signers ?? []) {
    if (y < 160) [page, y] = [document.addPage([595, 842]), 790];
    const drawing = drawings.get(signer.id!);
    // Leave out an unreadable picture, so that the document can still be made.
    const picture = drawing && (await document.embedPng(drawing).catch(() => undefined));
    if (picture) {
      const { width, height } = picture.scaleToFit(180, 54);
      page.drawImage(picture, { x: 48, y: y - height + 8, width, height });
      y -= height + 6;
    } else if (signer.typedName) write(signer.typedName, { size: 20, face: hand! });
    write(signer.name ?? "", { face: bold! });
    write(
      [
        signer.role === "SIGNER_ROLE_WITNESS" ? "Testemunha" : "Parte",
        signer.cpf && `CPF ${masked(signer.cpf)}`,
        signer.signedAt && `em ${formatDatetime(signer.signedAt, "DD/MM/YYYY HH:mm:ss")}`,
      ]
        .filter(Boolean)
        .join(" - "),
      { size: 9, color: grey },
    );
    // Whoever reads the paper knows this mailbox, or sees that it was somebody else's.
    const to = (signer.channel ?? "CHANNEL_EMAIL") === "CHANNEL_EMAIL" ? signer.email : signer.phone;
    if (to) write(`Link enviado a ${to}`, { size: 9, color: grey });
    y -= 14;
  }
  return document.save();
}
