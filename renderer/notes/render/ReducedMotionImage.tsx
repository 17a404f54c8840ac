import { useEffect, useRef, useState, type ComponentProps } from "react";

const ANIMATED = /\.(gif|apng|webp)([?#].*)?$|^data:image\/(gif|apng|webp)/is;

function looksAnimated(source: unknown): boolean {
  return typeof source === "string" && ANIMATED.test(source);
}

/** An image that stands still, until asked, for people who prefer less motion. */
export function ReducedMotionImage(props: ComponentProps<"img">) {
  // A new source is a new image: it is frozen again.
  return <PausableImage key={props.src} {...props} />;
}

function PausableImage({ src, alt, ...rest }: ComponentProps<"img">) {
  const [frozen, setFrozen] = useState(
    () => looksAnimated(src) && matchMedia("(prefers-reduced-motion: reduce)").matches,
  );
  if (!frozen) return <img {...rest} src={src} alt={alt} loading="lazy" />;

  return (
    <span className="rm-image">
      <FirstFrame src={src} alt={alt} />
      <button type="button" className="rm-image-play" onClick={() => setFrozen(false)}>
        ▶ Play
      </button>
      <span className="rm-image-note">Paused for reduced motion</span>
    </span>
  );
}

function FirstFrame({ src, alt }: Pick<ComponentProps<"img">, "src" | "alt">) {
  const canvas = useRef<HTMLCanvasElement>(null);

  useEffect(() => {
    const image = new Image();
    image.crossOrigin = "anonymous";
    image.onload = () => {
      if (!canvas.current) return;
      canvas.current.width = image.naturalWidth || 320;
      canvas.current.height = image.naturalHeight || 180;
      canvas.current.getContext("2d")?.drawImage(image, 0, 0);
    };
    image.src = src ?? "";
    return () => {
      image.onload = null;
    };
  }, [src]);

  return <canvas ref={canvas} className="rm-image-canvas" role="img" aria-label={alt ?? ""} />;
}
