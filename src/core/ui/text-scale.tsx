import GlobalStyles from '@mui/material/GlobalStyles';
import { useEffect, useState } from 'react';

function measureTextScale(): number {
  const sample = document.createElement('span');
  sample.style.cssText = 'position:absolute;visibility:hidden;font-size:1rem;height:1em;display:block';
  document.body.append(sample);
  const scale = Number.parseFloat(getComputedStyle(sample).fontSize) / 16;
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

/** Tells the styles of the operator's text size. Stands once, at the root. */
export function TextScale() {
  return <GlobalStyles styles={{ ':root': { '--text-scale': useTextScale() } }} />;
}
