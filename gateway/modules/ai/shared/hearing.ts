/** Transcribes voice messages. */
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { readContent, signedAddress } from "../../files/shared/contents.ts";
import { askAi, defineAi } from "./askAi.ts";

/**
 * The instruction asks for an empty `texto` when nothing is spoken; `transcribe` relies on that to
 * tell silence from speech.
 */
const heard = defineAi({
  id: "audio.transcricao",
  title: "Transcrição de áudios",
  instruction:
    "Escreva em texto, palavra por palavra, o que se ouve no áudio, com pontuação e sem comentários. O que não se entende fica como [inaudível]; sem fala nenhuma, texto fica vazio.",
  shape: { texto: "" },
  seconds: 80,
  play: () => {
    // Throwing matters here: an empty `texto` would make `transcribe` report a recording without
    // speech.
    throw invalid(
      "O modelo de demonstração não ouve áudios. Conecte uma inteligência artificial de verdade em Integrações.",
    );
  },
});

/** Transcribes a stored recording. The caller must be allowed to load it; call this outside of transactions. */
export async function transcribe(context: Context, fileId: string): Promise<string> {
  // The base only lets a relative address be parsed; nothing but the `token` parameter is used.
  const token = new URL(signedAddress(context, fileId), "http://x").searchParams.get("token") ?? "";
  const { bytes, type } = readContent(context.store, fileId, token);
  // Checked before the AI is asked, so a file of type "image/png" costs no call.
  if (!type.startsWith("audio/")) throw invalid("Este arquivo não é um áudio.");
  const { texto } = await askAi(
    context,
    heard,
    {},
    { audio: { data: Buffer.from(bytes).toString("base64"), mimeType: type } },
  );
  // Callers therefore get a text that is not empty, or an error.
  if (!texto) throw invalid("Não se ouve nenhuma fala neste áudio.");
  return texto;
}
