import {
  useContext,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  type ComponentProps,
} from "react";
import { errorText } from "../../lib/error-text.ts";
import { isOnWeb } from "../../lib/web-pictures.ts";
import { Button } from "../../parts/Button.tsx";
import { NoteAddresses, showIn } from "../addresses.ts";

// Only the beginning of a stored picture is checked, as it is millions of letters long.
const ANIMATED = /^data:image\/(gif|apng|webp)|^(?!data:).*\.(gif|apng|webp)([?#].*)?$/is;

/** For people who prefer less motion, an animated picture only moves when they want it to. */
export function ReducedMotionImage(props: ComponentProps<"img">) {
  const Kind = isOnWeb(props.src ?? "") ? WebPicture : PausableImage;
  // A new address means a new picture, which doesn't move at first.
  return <Kind key={props.src} {...props} />;
}

/** The pictures that the user wanted to see, by their addresses. */
const seen = new Map<string, string>();

/** Nobody is asked for it before the user wants to see it. */
function WebPicture({ src = "", ...rest }: ComponentProps<"img">) {
  const [picture, setPicture] = useState(seen.get(src));
  const [error, setError] = useState<string>();
  if (picture) return <PausableImage {...rest} src={picture} />;
  // Words can get into an address where two versions of a note come together. They aren't sent.
  if (/\s|%20/.test(src)) return <span>{src}</span>;

  const show = async () => {
    try {
      const found = await assistant.notesWebPicture(src);
      seen.set(src, found);
      setPicture(found);
    } catch (failure) {
      setError(errorText(failure));
    }
  };
  return (
    <>
      <Button small onClick={() => void show()}>
        Show picture from {new URL(src, location.href).host}
      </Button>
      {error && <span className="rm-image-note">{error}</span>}
    </>
  );
}

function PausableImage({ src, alt, ...rest }: ComponentProps<"img">) {
  const [frozen, setFrozen] = useState(
    () => ANIMATED.test(src ?? "") && matchMedia("(prefers-reduced-motion: reduce)").matches,
  );
  if (!frozen) return <Picture {...rest} src={src} alt={alt} />;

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

function Picture({ src = "", ...rest }: ComponentProps<"img">) {
  const image = useRef<HTMLImageElement>(null);
  const addresses = useContext(NoteAddresses);
  useLayoutEffect(() => showIn(image.current!, src, addresses), [src, addresses]);
  return <img {...rest} ref={image} loading="lazy" />;
}

function FirstFrame({ src, alt }: Pick<ComponentProps<"img">, "src" | "alt">) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const addresses = useContext(NoteAddresses);

  useEffect(() => {
    const image = new Image();
    image.crossOrigin = "anonymous";
    image.onload = () => {
      if (!canvas.current) return;
      canvas.current.width = image.naturalWidth || 320;
      canvas.current.height = image.naturalHeight || 180;
      canvas.current.getContext("2d")?.drawImage(image, 0, 0);
    };
    const stop = showIn(image, src ?? "", addresses);
    return () => {
      image.onload = null;
      stop();
    };
  }, [src, addresses]);

  return <canvas ref={canvas} className="rm-image-canvas" role="img" aria-label={alt ?? ""} />;
}
