/** A style sheet that belongs to a screen: `import './timeline.css'` beside its code. */
declare module '*.css';
