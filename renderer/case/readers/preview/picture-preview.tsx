/*
 * Shows a picture straight from its base64 data in a scrolling box, puts the box at the given
 * position once the picture has loaded, and tells its host when it can't be drawn.
 */
import { useEffect, useRef } from 'react';
import { useStableCallback } from '../../../ui/use-stable-callback.ts';
import { keepPlace } from './keep-place.ts';
import type { ViewProps } from './previewed-file.ts';
import { reasons, Unreadable } from './unreadable.ts';

export function PicturePreview({ preview, position, ...host }: ViewProps) {
  const area = useRef<HTMLDivElement>(null);
  const onPosition = useStableCallback(host.onPosition);
  // A browser limits scrollTop to what the box can scroll, so the position holds only once the
  // picture has its height.
  const begin = useStableCallback(() => {
    if (area.current) area.current.scrollTop = position;
  });
  useEffect(() => {
    const box = area.current;
    // What keepPlace returns ends its work, and React calls it when the view goes away.
    return box ? keepPlace({ box, scroller: box, begin, onPosition }) : undefined;
  }, [begin, onPosition]);

  return (
    <div ref={area} className="sheet-scroll">
      <img
        className="picture-sheet"
        src={`data:image/${preview.document.format};base64,${preview.data}`}
        alt={preview.file.name}
        // Until then there is nothing to scroll.
        onLoad={begin}
        onError={() => host.onFailure(new Unreadable(reasons.noPicture))}
      />
    </div>
  );
}
