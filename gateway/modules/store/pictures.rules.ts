import { Content } from "../../core/content.ts";
import { notFound } from "../../core/errors.ts";
import { path } from "../../core/rules.ts";
import { drawSample } from "./pictures.ts";

path(
  "GET",
  "/public/exemplos/{file}",
  ({ file }) => {
    const picture = drawSample(String(file).replace(/\.png$/, ""));
    if (!picture) throw notFound("Imagem não encontrada.");
    return new Content(picture, "image/png", String(file));
  },
  { public: true },
);
