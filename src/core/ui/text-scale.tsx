import GlobalStyles from '@mui/material/GlobalStyles';
import { useEffect, useState } from 'react';

const samplePx = 100;

/** All texts are written in px. Some browsers make those larger, too; others leave them as they are. */
function measureTextScale(): number {
  const sample = document.createElement('span');
  sample.textContent = 'М';
  sample.style.cssText = `position:absolute;visibility:hidden;font-size:${samplePx}px;line-height:1;display:block`;
  document.body.append(sample);
  const scale = sample.offsetHeight / samplePx;
  sample.remove();
  return scale || 1;
}

/** The operator's text size: 1 is normal, above 1.3 counts as large. */
export function useTextScale(): number {
  const [scale, setScale] = useState(measureTextScale);
  useEffect(() => {
    const measure = () => setScale(measureTextScale());
    window.addEventListener('resize', measure);
    return () => window.removeEventListener('resize', measure);
  }, []);
  return scale;
}

const onTablet = { '@media (min-width: 1200px)': { ':root': { '--stands-away': '2px' } } };

/** Tells the styles of the operator's text size, and how far away he is. Stands once, at the root. */
export function TextScale() {
  return <GlobalStyles styles={{ ':root': { '--text-scale': useTextScale() }, ...onTablet }} />;
}
