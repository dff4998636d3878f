import { $confirm, $notify } from "@/core/dialogs";
import { agrees } from "@/core/dialogs/agrees";

let isAsking = false;

/**
 * A part of the system did not load. While the server answers, that means that it has a newer version and this page
 * is an old one; then only the user knows when a reload loses nothing.
 */
async function explain() {
  if (isAsking) return;
  isAsking = true;
  const isOnline = await fetch("/", { method: "HEAD", cache: "no-store" }).then(
    ({ ok }) => ok,
    () => false,
  );
  if (isOnline) {
    const question = "O sistema foi atualizado. Salve o que estiver aberto e recarregue a página para usar esta tela.";
    const options = { title: "Nova versão", confirmButtonText: "Recarregar", cancelButtonText: "Agora não" };
    if (await agrees($confirm(question, options))) location.reload();
  } else {
    $notify("Esta tela não carregou. Confira a conexão e tente de novo.", "error");
  }
  isAsking = false;
}

export function followNewVersions(): void {
  addEventListener("vite:preloadError", () => void explain());
}
