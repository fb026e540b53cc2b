/** Asks in each frame, and tells once what is drawn has been on the screen. Answers what ends it. */
export function whenSeen(tell: () => void, isDrawn: () => boolean = () => true): () => void {
  let frames = 0;
  const look = () => {
    frames = isDrawn() ? frames + 1 : 0;
    if (frames < 3) frame = requestAnimationFrame(look);
    else tell();
  };
  let frame = requestAnimationFrame(look);
  return () => cancelAnimationFrame(frame);
}
