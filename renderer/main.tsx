import './styles/index.css'; // First: it fixes the order of the style layers.
import { startRenderer } from './app-shell/startRenderer.tsx';

startRenderer();
