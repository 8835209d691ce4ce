// The table below the figures.
function list() {
    return {su: 'tree', de: 'tree2'}[option('presentation')] || 'pages';
}
