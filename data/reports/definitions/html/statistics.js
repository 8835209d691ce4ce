// The first rows of a report, which the service has sorted by their first figure.
function topRows() {
    var columns = [], html = '<tr><td class="name"></td>', count = 0;
    eachRow('columns', function(cell) {
        columns.push(cell('column'));
        html += '<td class="number">' + esc(_(cell('title'))) + '</td>';
    });
    html += '</tr>';
    eachRow('main', function(cell) {
        if (++count > 10)
            return;
        html += '<tr><td class="name">' + esc(cell('col_1')) + '</td>';
        columns.forEach(function(column) {
            var value = cell(column);
            html += '<td class="number">' + (value === '' ? '' : esc(format(/\./.test(value) ? '%.{#,##0.00}' : '%.{#,##0}', value))) + '</td>';
        });
        html += '</tr>';
    });
    return '<table class="figures">' + html + '</table>';
}
